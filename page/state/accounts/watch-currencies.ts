import { connectionsOf, idOfBridgeData } from "../server/bridge-routes";
import { forgetMtPositions } from "./account-news";
import { subscribeBridgeAnswers } from "./bridge-data";
import { addAccountListener } from "./bridge-pushes";
import { readSymbolsAnew } from "./symbols/symbol-lists";

/**
 * The user may sign in to another account in a MetaTrader program that stays connected. What a tick is worth in dollars
 * would size an order in yen a hundred times too large. Answers how to stop watching.
 */
export function watchCurrencies(): () => void {
  const ends = [
    // Each source is compared with itself: the server hears of the change later, and may write a currency its own way.
    whenChanged((note) => addAccountListener((event) => note(event?.connection_id, event?.currency))),
    whenChanged((note) =>
      subscribeBridgeAnswers((data) => {
        for (const entry of connectionsOf(data)) note(idOfBridgeData(entry), entry.account?.currency ?? entry.currency);
      }),
    ),
  ];
  return () => {
    for (const end of ends) end();
  };
}

type Note = (connectionId: string | undefined, currency: string | null | undefined) => void;

function whenChanged(follow: (note: Note) => () => void): () => void {
  const currencies = new Map<string, string>();
  return follow((id, currency) => {
    if (!id || !currency) return;
    const last = currencies.get(id);
    currencies.set(id, currency);
    if (last === undefined || last === currency) return;
    forgetMtPositions(id);
    readSymbolsAnew(id);
  });
}

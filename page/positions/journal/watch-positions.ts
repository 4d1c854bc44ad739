import { followAccounts } from "../../state/accounts/account-news";
import { BrokerStore } from "../../state/accounts/broker-store";
import { accountKey } from "../../state/accounts/identity";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { endOfAll } from "../../state/end-of-all";
import { subscribeCryptoPositions } from "../../trading/crypto/positions/positions-feed";
import { type HeldPositions, heldOnExchange, heldOnMetaTrader, positionEvents } from "./position-events";
import { ScreenshotQueue } from "./screenshot-queue";

/**
 * Has a chart photographed for the journal whenever a position is opened or closed, on whatever account. Answers how to
 * end it. What an account holds when it is first heard of was opened before.
 */
export function watchJournalPositionEvents(log: (line: string) => void = () => {}): () => void {
  const queue = new ScreenshotQueue(log);
  return endOfAll([followMetaTrader(queue), followExchanges(queue), () => queue.end()]);
}

function followMetaTrader(queue: ScreenshotQueue): () => void {
  const known = new Map<string, { toldAt: number; held: HeldPositions }>();
  return followAccounts(({ positions }) => {
    for (const [kontoId, { rows, toldAt }] of positions) {
      const account = accountKey(kontoId);
      const last = known.get(account);
      // Only the account's own word counts: while it is away, its positions are neither closed nor opened.
      if (toldAt === undefined || toldAt === last?.toldAt) continue;
      const held = heldOnMetaTrader(rows);
      // Also before the list of accounts has come: what is opened right after the start is new.
      known.set(account, { toldAt, held });
      const quelle = platformOf(kontoId);
      if (last && (quelle === "mt4" || quelle === "mt5"))
        for (const event of positionEvents({ quelle, kontoId }, last.held, held)) queue.add(event, kontoId);
    }
  });
}

const platformOf = (id: string) =>
  BrokerStore.getState()
    .connections.find((connection) => connection.id === id)
    ?.platform.toLowerCase();

function followExchanges(queue: ScreenshotQueue): () => void {
  const followed = new Map<string, () => void>();
  const known = new Map<string, HeldPositions>();
  const follow = (id: string, kontoId: string) =>
    subscribeCryptoPositions((reply) => {
      const held = heldOnExchange(reply);
      if (!held) return;
      const account = accountKey(id);
      const last = known.get(account);
      known.set(account, held);
      const target = { quelle: "bitget-futures", kontoId } as const;
      if (last) for (const event of positionEvents(target, last, held)) queue.add(event, id);
    }, kontoId);
  const look = () => {
    for (const { id, platform, enabled } of BrokerStore.getState().connections) {
      const exchange = platform === "crypto" && enabled !== false ? exchangeOfConnection(id) : null;
      if (exchange && !followed.has(exchange)) followed.set(exchange, follow(id, exchange));
    }
  };
  look();
  const leave = BrokerStore.subscribe(look);
  return () => {
    leave();
    for (const end of followed.values()) end();
  };
}

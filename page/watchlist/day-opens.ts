import { BrokerSymbolListsStore } from "../feeds/chart-data/broker-symbol-lists-store";
import { findBrokerSymbolMatch } from "../feeds/chart-data/broker-symbols";
import { isExchange, type PriceAccount } from "../feeds/price-account";
import { fetchBitgetCandles } from "../feeds/rest/candles";
import { BrokerStore } from "../state/accounts/broker-store";
import { fetchHistoryPage } from "../state/prices/bar-history";
import type { FigureBook } from "./figure-book";
import type { WatchRow } from "./watch-rows";

/** An account that has just started often has no day bars yet. */
const MISSING_AGAIN_MS = 60_000;
const ALL_AGAIN_MS = 30 * 60_000;

/** Reads where each row's day began, one row after the other. Answers how to stop. */
export function followDayOpens(rows: readonly WatchRow[], book: FigureBook): () => void {
  let hasEnded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let allDue = Date.now() + ALL_AGAIN_MS;
  const pass = async () => {
    const isForced = Date.now() >= allDue;
    if (isForced) allDue = Date.now() + ALL_AGAIN_MS;
    for (const { symbol, account } of rows) {
      const from = account?.connectionId;
      const known = book.of(symbol).open;
      if (known && known.from !== from) book.setOpen(symbol, null);
      if (!account || !from || (known?.from === from && !isForced)) continue;
      const price = await readDayOpen(symbol, account).catch(() => undefined);
      if (hasEnded) return;
      if (price && price > 0) book.setOpen(symbol, { price, from });
    }
    timer = setTimeout(pass, MISSING_AGAIN_MS);
  };
  void pass();
  return () => {
    hasEnded = true;
    clearTimeout(timer);
  };
}

async function readDayOpen(symbol: string, account: PriceAccount): Promise<number | undefined> {
  if (isExchange(account)) return (await fetchBitgetCandles(symbol, "D1", 2)).at(-1)?.open;
  const teller = localAccountFor(symbol, account);
  if (!teller) return;
  const { bars } = await fetchHistoryPage(teller.connectionId, teller.name, "D1", 0, 2);
  return bars.at(-1)?.open;
}

/** Only the bridge of this computer tells an account's days: for one elsewhere, another that has the symbol does. */
function localAccountFor(symbol: string, account: PriceAccount): Pick<PriceAccount, "connectionId" | "name"> | null {
  const elsewhere = new Set(
    BrokerStore.getState().connections.flatMap(({ id, local }) => (local === false ? [id] : [])),
  );
  if (!elsewhere.has(account.connectionId)) return account;
  const lists = BrokerSymbolListsStore.getState().lists.filter(({ connectionId }) => !elsewhere.has(connectionId));
  const match = findBrokerSymbolMatch(symbol, lists, null);
  return match && { connectionId: match.connectionId, name: match.brokerSymbol };
}

import { fetchBitgetCandles } from "../feeds/rest/candles";
import { BrokerStore } from "../state/accounts/broker-store";
import { fetchHistoryPage } from "../state/prices/bar-history";
import type { FigureBook } from "./figure-book";
import { isExchange, type RowAccount } from "./row-account";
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

async function readDayOpen(symbol: string, account: RowAccount): Promise<number | undefined> {
  // Only the bridge of this computer tells an account's days.
  if (BrokerStore.getState().connections.some(({ id, local }) => id === account.connectionId && local === false))
    return;
  const bars = isExchange(account)
    ? await fetchBitgetCandles(symbol, "D1", 2)
    : (await fetchHistoryPage(account.connectionId, account.name, "D1", 0, 2)).bars;
  return bars.at(-1)?.open;
}

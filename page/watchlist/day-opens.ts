import { isExchange, type PriceAccount, priceAccountOf } from "../feeds/price-account";
import { fetchBitgetCandles } from "../feeds/rest/candles";
import { knownAccounts } from "../feeds/use-known-accounts";
import { fetchHistoryPage } from "../state/prices/bar-history";
import { steadyNow, worldTime } from "../state/when";
import type { FigureBook } from "./figure-book";
import type { WatchRow } from "./watch-rows";

/** An account that has just started often has no day bars yet. */
const MISSING_AGAIN_MS = 60_000;
/** Read again at the same minutes of each hour, as days begin there; and not once only, as the first price may be late. */
const ALL_AGAIN_MS = 10 * 60_000;
/** A timer waits on after a sleep of the computer, when the day may be another one. */
const LOOK_EVERY_MS = 5000;

/** Reads where each row's day began, one row after the other. Answers how to stop. */
export function followDayOpens(rows: readonly WatchRow[], book: FigureBook): () => void {
  let hasEnded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let read = turnNow();
  const pass = async () => {
    const turn = turnNow();
    const isForced = turn !== read;
    read = turn;
    for (const { symbol, account } of rows) {
      const from = account?.connectionId;
      const known = book.of(symbol).open;
      if (known && known.from !== from) book.setOpen(symbol, null);
      if (!account || !from || (known?.from === from && !isForced)) continue;
      const price = await readDayOpen(symbol, account).catch(() => undefined);
      if (hasEnded) return;
      if (price && price > 0) book.setOpen(symbol, { price, from });
    }
    waitUntil(steadyNow() + MISSING_AGAIN_MS);
  };
  const waitUntil = (next: number) => {
    timer = setTimeout(() => (steadyNow() < next ? waitUntil(next) : void pass()), LOOK_EVERY_MS);
  };
  void pass();
  return () => {
    hasEnded = true;
    clearTimeout(timer);
  };
}

const turnNow = () => Math.floor(worldTime() / ALL_AGAIN_MS);

async function readDayOpen(symbol: string, account: PriceAccount): Promise<number | undefined> {
  const teller = tellerOf(symbol, account);
  if (!teller) return;
  const bars = isExchange(teller)
    ? await fetchBitgetCandles(symbol, "D1", 2)
    : (await fetchHistoryPage(teller.connectionId, teller.name, "D1", 0, 2)).bars;
  return bars.at(-1)?.open;
}

/**
 * Only the bridge of this computer tells an account's days: for one elsewhere, another that has the symbol does, or the
 * exchange that is traded. No other one, as its days begin at another hour.
 */
function tellerOf(symbol: string, account: PriceAccount): PriceAccount | null {
  const known = knownAccounts();
  const elsewhere = new Set(known.connections.flatMap(({ id, local }) => (local === false ? [id] : [])));
  if (isExchange(account) || !elsewhere.has(account.connectionId)) return account;
  const lists = known.lists.filter(({ connectionId }) => !elsewhere.has(connectionId));
  return priceAccountOf(symbol, { ...known, lists, bindings: {}, connections: known.active ? [known.active] : [] });
}

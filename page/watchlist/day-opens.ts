import { isExchange, type PriceAccount, priceAccountOf } from "../feeds/price-account";
import { fetchBitgetCandles } from "../feeds/rest/candles";
import { knownAccounts } from "../feeds/use-known-accounts";
import { fetchHistoryPage } from "../state/prices/bar-history";
import { steadyNow, worldTime } from "../state/when";
import type { FigureBook } from "./figure-book";
import type { WatchRow } from "./watch-rows";

/** Load missing opening prices again after this time. A newly connected account often has no daily bars yet. */
const MISSING_AGAIN_MS = 60_000;
/**
 * All opening prices of the day are loaded again at each full hour and every ten minutes after it, because a trading
 * day begins at a full hour, and its first price may come late.
 */
const ALL_AGAIN_MS = 10 * 60_000;
/** Check the time this often instead of setting one long timer, because timers stop while the computer sleeps. */
const LOOK_EVERY_MS = 5000;

/** Loads the day's opening price for each row, and keeps it current. Returns a function that ends this. */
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
  const teller = openPriceSourceOf(symbol, account);
  if (!teller) return;
  const bars = isExchange(teller)
    ? await fetchBitgetCandles(symbol, "D1", 2)
    : (await fetchHistoryPage(teller.connectionId, teller.name, "D1", 0, 2)).bars;
  return bars.at(-1)?.open;
}

/**
 * Returns the account or exchange to load the day's opening price from, or null if there is none. Usually, this is
 * `account`. But the bridge on this computer can't load bars of an account on another computer. In this case, returns
 * another account with the symbol, or the exchange that the user has selected as the active account. Other exchanges
 * aren't used, because their trading day begins at another hour than that of most accounts.
 */
function openPriceSourceOf(symbol: string, account: PriceAccount): PriceAccount | null {
  const known = knownAccounts();
  const elsewhere = new Set(known.connections.flatMap(({ id, local }) => (local === false ? [id] : [])));
  if (isExchange(account) || !elsewhere.has(account.connectionId)) return account;
  const lists = known.lists.filter(({ connectionId }) => !elsewhere.has(connectionId));
  return priceAccountOf(symbol, { ...known, lists, bindings: {}, connections: known.active ? [known.active] : [] });
}

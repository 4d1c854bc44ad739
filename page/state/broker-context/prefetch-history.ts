import { uploadServerHistory } from "../accounts/history-upload";
import { accountKey } from "../accounts/identity";
import { recordIn, sameMarketIn } from "../accounts/symbols/symbol-records";
import { fetchHistoryPage } from "../prices/bar-history";
import type { BrokerSymbol } from "../types";
import { wait } from "../wait";
import { FavoritesStore } from "../workspace/favorites-store";

const PREFETCH_MAX_SYMBOLS = 10;
const PREFETCH_TIMEFRAMES = ["D1", "H4", "H1"];
const PREFETCH_BAR_COUNT = 2000;
const PREFETCH_START_DELAY_MS = 10_000;
const PREFETCH_PAUSE_MS = 1000;

const prefetched = new Set<string>();

/**
 * Loads the price history of the user's favourites from the account, and uploads it to the server. Pauses between the
 * requests, because charts need the same bridge program. Later calls for the same account do nothing.
 */
export function prefetchHistory(
  connectionId: string,
  broker: string,
  platform: string,
  brokerSymbols: readonly BrokerSymbol[],
): void {
  const account = accountKey(connectionId);
  if (prefetched.has(account)) return;
  prefetched.add(account);
  const symbols = matchFavouritesOnBroker(FavoritesStore.getState().symbols, brokerSymbols);
  if (symbols.length > 0) void upload(connectionId, broker, platform, symbols);
}

/** Returns the broker's names for the user's favourite symbols. Charts request the history by these names. */
export function matchFavouritesOnBroker(
  favourites: readonly string[],
  brokerSymbols: readonly BrokerSymbol[],
): string[] {
  const found = favourites.flatMap(
    (favourite) => (recordIn(brokerSymbols, favourite) ?? sameMarketIn(brokerSymbols, favourite))?.name ?? [],
  );
  return [...new Set(found)].slice(0, PREFETCH_MAX_SYMBOLS);
}

async function upload(connectionId: string, broker: string, platform: string, symbols: string[]): Promise<void> {
  await wait(PREFETCH_START_DELAY_MS);
  for (const symbol of symbols) {
    for (const timeframe of PREFETCH_TIMEFRAMES) {
      const { bars } = await fetchHistoryPage(connectionId, symbol, timeframe, 0, PREFETCH_BAR_COUNT);
      if (bars.length >= 2) uploadServerHistory(connectionId, broker, platform, symbol, timeframe, bars);
      await wait(PREFETCH_PAUSE_MS);
    }
  }
}

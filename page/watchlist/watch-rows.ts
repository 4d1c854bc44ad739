import type { PriceAccount } from "../feeds/price-account";
import { isSameMarket } from "../state/accounts/symbols/instrument";

export interface WatchRow {
  symbol: string;
  account: PriceAccount | null;
  /** True if the symbol isn't a favourite, and is listed only because the AI trader watches it. */
  isAiOnly: boolean;
  isWatchedByAi: boolean;
}

/** Returns the user's favourites in their order, and then the other symbols that the AI trader watches. */
export function watchRows(
  favourites: readonly string[],
  aiSymbols: readonly string[],
  accountOf: (symbol: string) => PriceAccount | null,
): WatchRow[] {
  const isFavourite = (ai: string) => favourites.some((favourite) => isSameMarket(ai, favourite));
  return [
    ...favourites.map((symbol) => ({
      symbol,
      account: accountOf(symbol),
      isAiOnly: false,
      isWatchedByAi: aiSymbols.some((ai) => isSameMarket(ai, symbol)),
    })),
    ...[...new Set(aiSymbols)]
      .filter((ai) => !isFavourite(ai))
      .map((symbol) => ({ symbol, account: accountOf(symbol), isAiOnly: true, isWatchedByAi: true })),
  ];
}

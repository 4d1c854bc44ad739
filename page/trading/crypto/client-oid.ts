/** Under which the exchange has an order that was sent to the maker's server with this key. */
export const clientOidOf = (market: "spot" | "futures", key: string): string => `trade-${market}-${key}`.slice(0, 64);

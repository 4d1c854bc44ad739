/** Returns the client order id that the exchange knows for an order that was sent to the server with this key. */
export const clientOidOf = (market: "spot" | "futures", key: string): string => `trade-${market}-${key}`.slice(0, 64);

/** Returns the client order id under which the exchange knows an order that was sent to the server with this key. */
export const clientOidOf = (market: "spot" | "futures", key: string): string => `trade-${market}-${key}`.slice(0, 64);

/**
 * Returns the client order id under which the exchange knows an order that was sent to the server with this key. If the
 * server has answered, pass its `reply`, because some exchanges replace the id.
 */
export const clientOidOf = (
  market: "spot" | "futures",
  key: string,
  reply?: { readonly clientOid?: unknown },
): string => (reply?.clientOid ? String(reply.clientOid) : `trade-${market}-${key}`.slice(0, 64));

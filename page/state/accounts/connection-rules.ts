import type { Connection, SymbolBinding } from "../types";

export const connectedById = (connections: readonly Connection[]): Map<string, boolean> =>
  new Map(connections.map(({ id, state }) => [id, state === "connected"]));

/** Returns the ids of all connections that were connected before, but aren't now. */
export function lostConnections(previous: ReadonlyMap<string, boolean>, connections: readonly Connection[]): string[] {
  const now = connectedById(connections);
  return [...previous].filter(([id, connected]) => connected && !now.get(id)).map(([id]) => id);
}

/** Returns true if the account's symbols can be loaded, which is possible only while the account is connected. */
export const isUsableBroker = ({ state }: Connection): boolean => state === "connected";

export const bindingForConnection = ({ id, broker, platform }: Connection): SymbolBinding => ({
  connectionId: id,
  broker,
  platform,
});

/**
 * Returns the key under which the user's choice of an account for a symbol is stored. `place` is a link group, or the
 * id of a panel without a group. A line feed separates `place` from the symbol, because symbol names never contain one.
 */
export const bindingKey = (place: string, symbol: string): string => `${place}\n${symbol}`;

/** Returns true for a MetaTrader account on this computer. `loadHistoryDeals` works only for such accounts. */
export const isLocalMtConnection = ({ platform, local }: Pick<Connection, "platform" | "local">): boolean =>
  platform !== "crypto" && local === true;

export function isLocalOrCrypto(connection: Connection | null | undefined): boolean {
  return connection?.platform === "crypto" || connection?.local === true;
}

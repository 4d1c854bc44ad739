import type { Connection, SymbolBinding } from "../types";

export const connectedById = (connections: readonly Connection[]): Map<string, boolean> =>
  new Map(connections.map(({ id, state }) => [id, state === "connected"]));

/** Connected before, and now in another state or gone. */
export function lostConnections(previous: ReadonlyMap<string, boolean>, connections: readonly Connection[]): string[] {
  const now = connectedById(connections);
  return [...previous].filter(([id, connected]) => connected && !now.get(id)).map(([id]) => id);
}

/** What an account lists is known while it is connected. */
export const isUsableBroker = ({ state }: Connection): boolean => state === "connected";

export const bindingForConnection = ({ id, broker, platform }: Connection): SymbolBinding => ({
  connectionId: id,
  broker,
  platform,
});

/** Of a choice that holds for one link group, or for one panel that is in none. No symbol has a line feed in its name. */
export const bindingKey = (place: string, symbol: string): string => `${place}\n${symbol}`;

export function isLocalOrCrypto(connection: Connection | null | undefined): boolean {
  return connection?.platform === "crypto" || connection?.local === true;
}

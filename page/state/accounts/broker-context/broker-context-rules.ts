import type { BrokerSymbol, Connection, SymbolBinding } from "../../types";
import type { BrokerReason } from "../broker-store";
import type { ChoiceStep } from "./broker-choice";

export const PREFETCH_MAX_SYMBOLS = 10;

export interface ChoiceInput {
  list: readonly Connection[];
  cur: Connection | null;
  preferredId: string | null;
  grund: BrokerReason;
}

/** The user's choice holds while it is listed, whatever its state; a fallback never takes its place for good. */
export function chooseActiveBroker({ list, cur, preferredId, grund }: ChoiceInput): ChoiceStep {
  const preferred = preferredId ? list.find(({ id }) => id === preferredId) : undefined;
  const listed = cur !== null && list.some(({ id }) => id === cur.id);
  const nothing: ChoiceStep = { typ: "keine" };
  if (listed) return preferred && cur.id !== preferred.id && grund === "notnagel" ? choose(preferred) : nothing;
  if (preferred) return choose(preferred);
  if (preferredId) return { typ: "notnagel", conn: null };
  const usable = list.find(({ state, enabled }) => state === "connected" && enabled !== false);
  return usable ? choose(usable) : nothing;
}

const choose = (conn: Connection): ChoiceStep => ({ typ: "wahl", conn });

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

/** The broker's names of the favourites: the same name, else the first that begins with it ("XAUUSD.pro"). */
export function matchFavouritesOnBroker(
  favourites: readonly string[],
  brokerSymbols: readonly BrokerSymbol[],
): string[] {
  const names = brokerSymbols.map(({ name }) => ({ name, upper: name.toUpperCase() }));
  const found = favourites.flatMap((favourite) => {
    const wanted = favourite.toUpperCase();
    const match = names.find(({ upper }) => upper === wanted) ?? names.find(({ upper }) => upper.startsWith(wanted));
    return match ? [match.name] : [];
  });
  return [...new Set(found)].slice(0, PREFETCH_MAX_SYMBOLS);
}

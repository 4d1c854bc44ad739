import { isSameEverywhere } from "../account-ids";
import { bindingKey } from "../accounts/connection-rules";
import type { Connection, SymbolBinding } from "../types";

/** The connection through which a symbol is traded and charted. "market" means that no connection was found. */
export type SymbolRoute =
  | { kind: "broker" | "crypto"; connectionId: string; broker: string; platform: string }
  | { kind: "market"; connectionId: null; broker: null; platform: null };

export interface BoundSymbols {
  bindings: Readonly<Record<string, SymbolBinding>>;
  connections: readonly Connection[];
  /** The panel's link group, or the panel's id if the panel is in no group. See `placeOf`. */
  place?: string | undefined;
}

/**
 * Returns the account that the user chose for the symbol. If the account's id now belongs to a different account, the
 * returned id matches no account, so that the user is asked again.
 */
export function bindingOf(symbol: string, { connections, ...bound }: BoundSymbols): SymbolBinding | undefined {
  const binding = lastChoiceFor(symbol, bound);
  const account = connections.find(({ id }) => id === binding?.connectionId);
  if (!binding || !account || isMeant(binding, account)) return binding;
  return { ...binding, connectionId: `${binding.broker}, once ${binding.connectionId}` };
}

/**
 * Returns the account that the user last chose for the symbol. Each choice creates a new object, so that callers notice
 * when the user chooses the same account again.
 */
export function lastChoiceFor(
  symbol: string,
  { bindings, place }: Pick<BoundSymbols, "bindings" | "place">,
): SymbolBinding | undefined {
  const keys = place === undefined ? [symbol] : [bindingKey(place, symbol), symbol];
  const key = keys.find((each) => Object.hasOwn(bindings, each));
  return key === undefined ? undefined : bindings[key];
}

/**
 * Returns false if the platform or the broker's name shows that `account` isn't the one that the user chose. The same
 * id isn't enough, because the id of a MetaTrader account can later belong to another account.
 */
function isMeant({ connectionId, broker, platform }: SymbolBinding, account: Connection): boolean {
  if (isSameEverywhere(connectionId)) return true;
  if (platform && !isSameName(platform, account.platform)) return false;
  const isTold = (name: string) => ![connectionId, account.platform, ""].some((word) => isSameName(word, name));
  const names = [account.broker, account.label].filter(isTold);
  return !isTold(broker) || names.length === 0 || names.some((name) => isSameName(name, broker));
}

const isSameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

/**
 * Chooses the connection for a symbol's chart and orders. There are two candidates: the account that the user chose for
 * the symbol, and the active broker if it offers the symbol. Both count only while they are connected. A MetaTrader
 * account is preferred to an exchange. If both are of the same kind, the account that the user chose is used.
 */
export function resolveSymbolRoute(
  binding: SymbolBinding | null | undefined,
  activeBroker: Connection | null,
  activeHasSymbol: boolean,
  connections: readonly Pick<Connection, "id" | "platform" | "state">[],
): SymbolRoute {
  const isConnected = (id: string) => connections.some((entry) => entry.id === id && entry.state === "connected");
  const candidates: SymbolBinding[] = [];
  if (binding && isConnected(binding.connectionId)) candidates.push(binding);
  if (activeBroker && activeHasSymbol && isConnected(activeBroker.id)) {
    const { id, broker, platform } = activeBroker;
    candidates.push({ connectionId: id, broker: broker || id, platform });
  }
  const chosen = candidates.find((candidate) => candidate.platform !== "crypto") ?? candidates[0];
  if (!chosen) return { kind: "market", connectionId: null, broker: null, platform: null };
  const { connectionId, broker, platform } = chosen;
  return { kind: platform === "crypto" ? "crypto" : "broker", connectionId, broker, platform };
}

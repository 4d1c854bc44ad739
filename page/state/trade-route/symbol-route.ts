import { isSameEverywhere } from "../account-ids";
import { bindingKey } from "../accounts/connection-rules";
import type { Connection, SymbolBinding } from "../types";

/** Through which connection a symbol is traded and charted; "market" is none. */
export type SymbolRoute =
  | { kind: "broker" | "crypto"; connectionId: string; broker: string; platform: string }
  | { kind: "market"; connectionId: null; broker: null; platform: null };

export interface BoundSymbols {
  bindings: Readonly<Record<string, SymbolBinding>>;
  connections: readonly Connection[];
  /** Of the panel that asks, by `placeOf`. */
  place?: string | undefined;
}

/**
 * The account that the user has chosen for the symbol. Where another one bears its id by now, the binding names nobody who is
 * there: the user is asked, as while an account is away.
 */
export function bindingOf(symbol: string, { connections, ...bound }: BoundSymbols): SymbolBinding | undefined {
  const binding = lastChoiceFor(symbol, bound);
  const account = connections.find(({ id }) => id === binding?.connectionId);
  if (!binding || !account || isMeant(binding, account)) return binding;
  return { ...binding, connectionId: `${binding.broker}, once ${binding.connectionId}` };
}

/** As it was chosen. Each time it is another record, also for the same account. */
export function lastChoiceFor(
  symbol: string,
  { bindings, place }: Pick<BoundSymbols, "bindings" | "place">,
): SymbolBinding | undefined {
  const keys = place === undefined ? [symbol] : [bindingKey(place, symbol), symbol];
  const key = keys.find((each) => Object.hasOwn(bindings, each));
  return key === undefined ? undefined : bindings[key];
}

/** Bridge and server may know an account by its broker or by its label, and at first by neither. */
function isMeant({ connectionId, broker, platform }: SymbolBinding, account: Connection): boolean {
  if (isSameEverywhere(connectionId)) return true;
  if (platform && !isSameName(platform, account.platform)) return false;
  const isTold = (name: string) => ![connectionId, account.platform, ""].some((word) => isSameName(word, name));
  const names = [account.broker, account.label].filter(isTold);
  return !isTold(broker) || names.length === 0 || names.some((name) => isSameName(name, broker));
}

const isSameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase();

/** The binding and the active broker are asked in this order, but a broker account wins over an exchange. */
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

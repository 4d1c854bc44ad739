import type { Connection, SymbolBinding } from "../types";

/** Through which connection a symbol is traded and charted; "market" is none. */
export type SymbolRoute =
  | { kind: "broker" | "crypto"; connectionId: string; broker: string; platform: string }
  | { kind: "market"; connectionId: null; broker: null; platform: null };

/** The account that the user has bound the symbol to. */
export const bindingOf = (
  symbol: string,
  bindings: Readonly<Record<string, SymbolBinding>>,
): SymbolBinding | undefined => (Object.hasOwn(bindings, symbol) ? bindings[symbol] : undefined);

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

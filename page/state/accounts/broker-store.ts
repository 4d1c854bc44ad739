import { createStore } from "../storage/create-store";
import type { BrokerSymbol, Connection, SymbolBinding } from "../types";

/** Who chose the active broker: the user ("wahl"), the program ("notnagel") or the trade panel ("chart"). */
export type BrokerReason = "wahl" | "notnagel" | "chart";

interface BrokerData {
  connections: Connection[];
  activeBroker: Connection | null;
  /** The connection that the user chose last. */
  preferredBrokerId: string | null;
  activeBrokerGrund: BrokerReason;
  /** An automatically chosen connection with which the user has begun to trade, so it isn't replaced automatically. */
  heldBrokerId: string | null;
  symbols: BrokerSymbol[];
  /** The names of `symbols` in upper case. */
  symbolNameSet: ReadonlySet<string>;
  symbolsLoading: boolean;
  symbolsError: string | null;
  /**
   * The accounts that the user chose for symbols, by `bindingKey`. Keys of earlier versions contain only the symbol.
   * Such an entry is used if the panel or its link group has no entry for the symbol.
   */
  bindings: Record<string, SymbolBinding>;
  /** The symbol names of each connection in upper case, by connection id. */
  symbolsByConnection: Record<string, ReadonlySet<string>>;
}

interface BrokerState extends BrokerData {
  setConnections(list: Connection[]): void;
  setConnectionSymbols(connectionId: string, names: string[]): void;
  /** Sets the broker that the user chose. This choice is stored. */
  setActiveBroker(connection: Connection | null): void;
  setActiveBrokerAuto(connection: Connection | null, grund?: BrokerReason): void;
  /** Call after the user has removed an account, because another account may get the same id later. */
  forgetChoice(connectionId: string): void;
  /**
   * Keeps the active broker from being replaced automatically. Call this whenever the user begins to trade: after
   * choosing a symbol, filling in an order ticket or sending an order.
   */
  holdActiveBroker(): void;
  resetBrokerAuswahl(): void;
  setSymbols(symbols: BrokerSymbol[]): void;
  setSymbolsLoading(loading: boolean): void;
  setSymbolsError(code: string | null): void;
  setBinding(symbol: string, binding: SymbolBinding): void;
  clearBinding(symbol: string): void;
}

export const EMPTY_SYMBOL_NAMES: ReadonlySet<string> = new Set();

const INITIAL: BrokerData = {
  connections: [],
  activeBroker: null,
  preferredBrokerId: null,
  activeBrokerGrund: "wahl",
  heldBrokerId: null,
  symbols: [],
  symbolNameSet: EMPTY_SYMBOL_NAMES,
  symbolsLoading: false,
  symbolsError: null,
  bindings: {},
  symbolsByConnection: {},
};

export const BrokerStore = createStore<BrokerState>((set) => ({
  ...INITIAL,
  setConnections: (list) => set((state) => withConnections(state, list)),
  setConnectionSymbols: (connectionId, names) =>
    set((state) => ({ symbolsByConnection: { ...state.symbolsByConnection, [connectionId]: upperCaseSet(names) } })),
  setActiveBroker: (connection) =>
    set({
      activeBroker: connection,
      preferredBrokerId: connection?.id ?? null,
      activeBrokerGrund: "wahl",
      heldBrokerId: null,
    }),
  setActiveBrokerAuto: (connection, grund = "notnagel") => set({ activeBroker: connection, activeBrokerGrund: grund }),
  forgetChoice: (connectionId) =>
    set(({ preferredBrokerId, heldBrokerId, activeBrokerGrund: grund, bindings }) => ({
      bindings: Object.fromEntries(Object.entries(bindings).filter(([, bound]) => bound.connectionId !== connectionId)),
      ...(heldBrokerId === connectionId && { heldBrokerId: null }),
      ...(preferredBrokerId === connectionId && {
        preferredBrokerId: null,
        activeBrokerGrund: grund === "wahl" ? "notnagel" : grund,
      }),
    })),
  holdActiveBroker: () =>
    set((state) => {
      // A broker that the user chose is never replaced automatically, so there is nothing to hold.
      const id = state.preferredBrokerId === null ? (state.activeBroker?.id ?? null) : null;
      return id === state.heldBrokerId ? state : { heldBrokerId: id };
    }),
  resetBrokerAuswahl: () => set(INITIAL),
  setSymbols: (symbols) =>
    set((state) => ({
      symbols,
      symbolNameSet: upperCaseSet(symbols.map((symbol) => symbol.name)),
      symbolsError: symbols.length > 0 ? null : state.symbolsError,
    })),
  setSymbolsLoading: (symbolsLoading) => set({ symbolsLoading }),
  setSymbolsError: (symbolsError) => set({ symbolsError }),
  setBinding: (symbol, binding) => set((state) => ({ bindings: { ...state.bindings, [symbol]: binding } })),
  clearBinding: (symbol) =>
    set((state) => {
      if (!Object.hasOwn(state.bindings, symbol)) return state;
      const { [symbol]: _, ...bindings } = state.bindings;
      return { bindings };
    }),
}));

export const useActiveBroker = () => BrokerStore((state) => state.activeBroker);
export const useConnections = () => BrokerStore((state) => state.connections);

/** Called every 5 s. Keeps the old objects if nothing has changed, so that components don't render again. */
function withConnections(state: BrokerState, list: Connection[]): BrokerState | Partial<BrokerData> {
  const sameList = sameConnectionList(state.connections, list);
  const active = state.activeBroker;
  const listed = active && list.find((connection) => connection.id === active.id);
  const sameActive = !active || !listed || sameConnection(active, listed);
  if (sameList && sameActive) return state;
  const connections = sameList ? state.connections : list;
  if (sameActive) return { connections };
  return { connections, activeBroker: connections.find((connection) => connection.id === listed.id) ?? listed };
}

const COMPARED = [
  "id",
  "platform",
  "label",
  "broker",
  "state",
  "enabled",
  "local",
  "tier",
  "verfuegbarkeitGrund",
] as const;

export function sameConnection(a: Connection, b: Connection): boolean {
  return COMPARED.every((field) => a[field] === b[field]);
}

export function sameConnectionList(a: Connection[], b: Connection[]): boolean {
  return a.length === b.length && a.every((connection, at) => sameConnection(connection, b[at] as Connection));
}

function upperCaseSet(names: string[]): ReadonlySet<string> {
  return new Set(names.map((name) => name.toUpperCase()));
}

import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore } from "../storage/create-store";
import { notePanelUsed } from "../workspace/used-panels";

interface TradeSourceState {
  /** The connection that the user chose as the source of a panel's prices, by panel id. */
  viewSourceOverride: Record<string, string>;
  /**
   * True for each panel that is marked "trade here", by panel id. Orders go to the connection of the marked panel. If
   * several panels are marked, `trade-target.ts` chooses one.
   */
  tradeHere: Record<string, boolean>;
  /** The panel marked "trade here" that was used last. */
  activeTradePanelId: string | null;
  setViewSourceOverride(panelId: string, connectionId: string | null): void;
  setTradeHere(panelId: string, here: boolean): void;
  markActiveTradePanel(panelId: string): void;
  clearPanel(panelId: string): void;
  /**
   * Call when the user removes an account. Deletes the chosen price source and the "trade here" mark of each panel that
   * uses this account.
   */
  clearAccount(connectionId: string): void;
}

export const TradeSourceStore = createPersistedStore<TradeSourceState>(
  {
    key: "brantel-trade-source-v1",
    merge: (stored, initial) => {
      const { viewSourceOverride, tradeHere, activeTradePanelId } = isRecord(stored) ? stored : {};
      return {
        ...initial,
        viewSourceOverride: entriesWhere(viewSourceOverride, isName),
        tradeHere: entriesWhere(tradeHere, (value) => typeof value === "boolean"),
        activeTradePanelId: isName(activeTradePanelId) ? activeTradePanelId : null,
      };
    },
    afterLoad: ({ activeTradePanelId }) => activeTradePanelId !== null && notePanelUsed(activeTradePanelId),
  },
  (set, get) => ({
    viewSourceOverride: {},
    tradeHere: {},
    activeTradePanelId: null,
    setViewSourceOverride: (panelId, connectionId) =>
      set((state) => {
        if ((state.viewSourceOverride[panelId] ?? null) === (connectionId || null)) return state;
        const others = without(state.viewSourceOverride, panelId);
        return { viewSourceOverride: connectionId ? { ...others, [panelId]: connectionId } : others };
      }),
    setTradeHere: (panelId, here) =>
      set(({ tradeHere }) => ({
        tradeHere: { ...tradeHere, [panelId]: here },
        ...(here ? { activeTradePanelId: panelId } : {}),
      })),
    markActiveTradePanel: (panelId) => {
      notePanelUsed(panelId);
      set((state) => (state.activeTradePanelId === panelId ? state : { activeTradePanelId: panelId }));
    },
    clearAccount: (connectionId) => {
      const { viewSourceOverride, clearPanel } = get();
      for (const [panelId, id] of Object.entries(viewSourceOverride)) if (id === connectionId) clearPanel(panelId);
    },
    clearPanel: (panelId) =>
      set((state) => {
        const { viewSourceOverride, tradeHere, activeTradePanelId } = state;
        const isActive = activeTradePanelId === panelId;
        if (!isActive && !(panelId in viewSourceOverride) && !(panelId in tradeHere)) return state;
        return {
          viewSourceOverride: without(viewSourceOverride, panelId),
          tradeHere: without(tradeHere, panelId),
          activeTradePanelId: isActive ? null : activeTradePanelId,
        };
      }),
  }),
);

export const useViewSourceOverride = (panelId: string): string | undefined =>
  TradeSourceStore((state) => state.viewSourceOverride[panelId]);

export const useTradeHere = (panelId: string): boolean =>
  TradeSourceStore((state) => state.tradeHere[panelId] ?? false);

function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function entriesWhere<V>(value: unknown, isKept: (entry: unknown) => entry is V): Record<string, V> {
  const entries = isRecord(value) ? Object.entries(value) : [];
  return Object.fromEntries(entries.filter((entry): entry is [string, V] => isKept(entry[1])));
}

function without<V>(record: Record<string, V>, key: string): Record<string, V> {
  const { [key]: _, ...others } = record;
  return others;
}

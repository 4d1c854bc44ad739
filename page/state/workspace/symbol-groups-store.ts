import { BrokerStore } from "../accounts/broker-store";
import { LINK_GROUPS } from "../link-groups";
import { createPersistedStore, layOver, repairEntries } from "../storage/create-store";
import type { ColourGroup, LinkGroup } from "../types";

/** `cyclePanelGroup` goes through the groups in this order. */
export const LINK_GROUP_ORDER: readonly LinkGroup[] = [...LINK_GROUPS, "none"];

export const LINK_GROUP_COLOURS: Readonly<Record<LinkGroup, string>> = {
  blue: "#3b82f6",
  green: "#22c55e",
  red: "#ef4444",
  yellow: "#eab308",
  none: "#6b7280",
};

export const LINK_GROUP_LABELS: Readonly<Record<LinkGroup, string>> = {
  blue: "Blau",
  green: "Grün",
  red: "Rot",
  yellow: "Gelb",
  none: "Ungekoppelt",
};

export const DEFAULT_PANEL_GROUPS: Readonly<Record<string, LinkGroup>> = {
  "chart-main": "blue",
  watchlist: "blue",
  trade: "blue",
  positions: "blue",
  history: "blue",
  ai: "blue",
  account: "blue",
  pending: "blue",
  "chart-2": "green",
  coach: "none",
  calendar: "none",
};

interface SymbolGroupState {
  groupSymbols: Record<ColourGroup, string>;
  groupTimeframes: Record<ColourGroup, string>;
  /** By panel id. A panel without an entry is in no group. */
  panelGroups: Record<string, LinkGroup>;
  /** By panel id. A panel's own timeframe replaces that of its group. */
  panelTimeframes: Record<string, string>;
  /** By panel id. A panel uses its own symbol only while it is in no group. */
  panelSymbols: Record<string, string>;
  setGroupSymbol(group: LinkGroup, symbol: string): void;
  setGroupTimeframe(group: LinkGroup, timeframe: string): void;
  setPanelTimeframe(panelId: string, timeframe: string): void;
  /** An empty symbol makes the panel show its default symbol again. */
  setPanelSymbol(panelId: string, symbol: string): void;
  /** Makes the panel use the timeframe of its group again. */
  panelTimeframeLoesen(panelId: string): void;
  setPanelGroup(panelId: string, group: LinkGroup): void;
  cyclePanelGroup(panelId: string): LinkGroup;
  /** Puts a panel into a group, unless the panel already has an entry in `panelGroups`. */
  registerPanel(panelId: string, group?: LinkGroup): void;
}

export const SymbolGroupStore = createPersistedStore<SymbolGroupState>(
  {
    key: "brantel-symbol-groups-v1",
    merge: (stored, initial) => {
      const texts = <T extends string>(field: string): Record<string, T> =>
        repairEntries(stored, field, (entry) => (typeof entry === "string" ? (entry as T) : undefined));
      return {
        ...layOver(stored, initial),
        panelGroups: { ...initial.panelGroups, ...texts<LinkGroup>("panelGroups") },
        groupSymbols: { ...initial.groupSymbols, ...texts("groupSymbols") },
        groupTimeframes: { ...initial.groupTimeframes, ...texts("groupTimeframes") },
        panelTimeframes: texts("panelTimeframes"),
        panelSymbols: texts("panelSymbols"),
      };
    },
  },
  (set, get) => ({
    groupSymbols: { blue: "XAUUSD", green: "BTCUSD", red: "EURUSD", yellow: "NAS100" },
    groupTimeframes: { blue: "H1", green: "M15", red: "H1", yellow: "M5" },
    panelGroups: { ...DEFAULT_PANEL_GROUPS },
    panelTimeframes: {},
    panelSymbols: {},
    setGroupSymbol: (group, symbol) => {
      if (group === "none" || get().groupSymbols[group] === symbol) return;
      set(({ groupSymbols }) => ({ groupSymbols: { ...groupSymbols, [group]: symbol } }));
      BrokerStore.getState().holdActiveBroker();
    },
    setGroupTimeframe: (group, timeframe) =>
      set((state) =>
        group === "none" || state.groupTimeframes[group] === timeframe
          ? state
          : { groupTimeframes: { ...state.groupTimeframes, [group]: timeframe } },
      ),
    setPanelTimeframe: (panelId, timeframe) =>
      set((state) =>
        !panelId || !timeframe || typeof timeframe !== "string" || state.panelTimeframes[panelId] === timeframe
          ? state
          : { panelTimeframes: { ...state.panelTimeframes, [panelId]: timeframe } },
      ),
    setPanelSymbol: (panelId, symbol) =>
      set((state) =>
        (state.panelSymbols[panelId] ?? "") === symbol
          ? state
          : { panelSymbols: { ...state.panelSymbols, [panelId]: symbol } },
      ),
    panelTimeframeLoesen: (panelId) =>
      set((state) => {
        if (!Object.hasOwn(state.panelTimeframes, panelId)) return state;
        const { [panelId]: _, ...panelTimeframes } = state.panelTimeframes;
        return { panelTimeframes };
      }),
    setPanelGroup: (panelId, group) =>
      set((state) =>
        state.panelGroups[panelId] === group ? state : { panelGroups: { ...state.panelGroups, [panelId]: group } },
      ),
    cyclePanelGroup: (panelId) => {
      const { panelGroups, setPanelGroup } = get();
      const at = LINK_GROUP_ORDER.indexOf(panelGroups[panelId] ?? "none");
      const next = LINK_GROUP_ORDER[(at + 1) % LINK_GROUP_ORDER.length] ?? "blue";
      setPanelGroup(panelId, next);
      return next;
    },
    registerPanel: (panelId, group = "blue") => {
      const { panelGroups, setPanelGroup } = get();
      if (!Object.hasOwn(panelGroups, panelId)) setPanelGroup(panelId, group);
    },
  }),
);

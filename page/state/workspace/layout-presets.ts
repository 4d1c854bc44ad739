import { isRecord } from "../../../src/page-api/is-record";
import type { LinkGroup } from "../types";

export type PanelMode = "dock" | "float";

export const WORKSPACE_SCHEMA_VERSION = 2;

/** The layout of all panels, as it is stored, sent to the server and exported. */
export interface WorkspaceConfig {
  /** The key of the preset that the layout was built from. Imported layouts can have an unknown name. */
  layoutName: string;
  panelMode: PanelMode;
  schemaVersion: typeof WORKSPACE_SCHEMA_VERSION;
  /** The layout in the format of the docking library. */
  dockModel?: object;
  floatModel?: object;
  panelState?: PanelState;
}

export type PanelState = Record<string, { symbol: string; timeframe: string }>;

export interface LayoutBuildStep {
  id: string;
  component: string;
  title: string;
  params?: Record<string, string | number>;
  initialWidth?: number;
  initialHeight?: number;
  /** Missing for the first panel. "within" adds the panel as a tab beside the reference panel. */
  position?: { referenceId: string; direction: "right" | "below" | "above" | "within" };
}

interface PresetSource {
  displayName: string;
  buildSteps: readonly LayoutBuildStep[];
  panelGroups?: Record<string, LinkGroup>;
}

export interface LayoutPreset extends PresetSource {
  /** The symbol and timeframe of each chart. */
  panelState: PanelState;
}

export const INITIAL_WORKSPACE_CONFIG: WorkspaceConfig = {
  layoutName: "beginner",
  panelMode: "dock",
  schemaVersion: WORKSPACE_SCHEMA_VERSION,
};

const beginner: PresetSource = {
  displayName: "Anfänger",
  buildSteps: [
    chart("chart-main", "XAUUSD", "H1"),
    { ...panel("watchlist", "Watchlist"), initialWidth: 300, ...at("right", "chart-main") },
    { ...panel("trade", "Trade-Panel"), initialHeight: 560, ...at("below", "watchlist") },
  ],
};

const daytrader: PresetSource = {
  displayName: "Daytrader",
  buildSteps: [
    chart("chart-main", "XAUUSD", "H1"),
    { ...panel("positions", "Positionen"), initialHeight: 220, ...at("below", "chart-main") },
    { ...panel("history", "Verlauf"), ...at("within", "positions") },
    { ...panel("calendar", "Kalender"), ...at("within", "positions") },
    { ...panel("watchlist", "Watchlist"), initialWidth: 300, ...at("right", "chart-main") },
    { ...panel("trade", "Trade-Panel"), initialHeight: 380, ...at("below", "watchlist") },
    { ...panel("coach", "KI-Coach"), ...at("within", "trade") },
    { ...panel("ai", "KI-Prognose"), params: { symbol: "XAUUSD" }, ...at("within", "trade") },
  ],
};

const scalper: PresetSource = {
  displayName: "Scalper",
  buildSteps: [
    chart("chart-main", "NAS100", "M5"),
    { ...panel("trade", "Trade-Panel"), initialWidth: 240, ...at("right", "chart-main") },
  ],
};

const multimon: PresetSource = {
  displayName: "Multi-Monitor",
  buildSteps: [
    chart("chart-main", "XAUUSD", "H1"),
    { ...chart("chart-2", "BTCUSD", "M15"), initialWidth: 520, ...at("right", "chart-main") },
    { ...panel("trade", "Trade-Panel"), initialWidth: 280, ...at("right", "chart-2") },
    { ...panel("watchlist", "Watchlist"), initialHeight: 280, ...at("above", "trade") },
    { ...panel("ai", "KI-Prognose"), params: { symbol: "XAUUSD" }, ...at("within", "trade") },
    { ...panel("coach", "KI-Coach"), ...at("within", "trade") },
    { ...panel("positions", "Positionen"), initialHeight: 200, ...at("below", "chart-main") },
    { ...panel("history", "Verlauf"), ...at("within", "positions") },
    { ...panel("calendar", "Kalender"), ...at("within", "positions") },
    { ...panel("account", "Account"), ...at("within", "positions") },
    { ...panel("pending", "Pending"), ...at("within", "positions") },
  ],
  panelGroups: { "chart-2": "green" },
};

const analyse: PresetSource = {
  displayName: "Analyse",
  buildSteps: [
    { ...chart("chart-analyse-15", "BTCUSD", "M15"), title: "Chart — BTCUSD M15" },
    {
      ...chart("chart-analyse-d1", "BTCUSD", "D1"),
      title: "Chart — BTCUSD D1",
      initialWidth: 520,
      ...at("right", "chart-analyse-15"),
    },
    {
      ...panel("profil", "Profil Tag"),
      id: "profil-tag",
      params: { modus: "tag", tage: 5 },
      initialHeight: 340,
      ...at("below", "chart-analyse-15"),
    },
    {
      ...panel("profil", "Profil Woche"),
      id: "profil-woche",
      params: { modus: "woche", tage: 14 },
      initialHeight: 340,
      ...at("below", "chart-analyse-d1"),
    },
    { ...panel("positions", "Positionen"), ...at("within", "profil-tag") },
  ],
  panelGroups: {
    "chart-analyse-15": "green",
    "chart-analyse-d1": "green",
    "profil-tag": "green",
    "profil-woche": "green",
    positions: "green",
  },
};

export const LAYOUT_PRESETS: ReadonlyMap<string, LayoutPreset> = new Map(
  Object.entries({ beginner, daytrader, scalper, multimon, analyse }).map(([key, preset]) => [key, complete(preset)]),
);

/** Returns the beginner's preset for an unknown name. */
export const presetOf = (layoutName: string): LayoutPreset => LAYOUT_PRESETS.get(layoutName) ?? complete(beginner);

/** Builds a valid config from the content of a file, of the server's answer or of the storage. */
export function normalizeWorkspaceConfig(value: unknown): WorkspaceConfig {
  const { layoutName, panelMode, dockModel, floatModel, panelState } = isRecord(value) ? value : {};
  return {
    layoutName: typeof layoutName === "string" ? layoutName : INITIAL_WORKSPACE_CONFIG.layoutName,
    panelMode: panelMode === "float" ? "float" : "dock",
    schemaVersion: WORKSPACE_SCHEMA_VERSION,
    ...(isRecord(dockModel) ? { dockModel } : {}),
    ...(isRecord(floatModel) ? { floatModel } : {}),
    ...(isRecord(panelState) ? { panelState: panelState as PanelState } : {}),
  };
}

function chart(id: string, symbol: string, timeframe: string): LayoutBuildStep {
  return { id, component: "chart", title: `Chart — ${symbol}`, params: { symbol, timeframe } };
}

function panel(component: string, title: string): LayoutBuildStep {
  return { id: component, component, title };
}

function at(direction: "right" | "below" | "above" | "within", referenceId: string): Pick<LayoutBuildStep, "position"> {
  return { position: { referenceId, direction } };
}

function complete(preset: PresetSource): LayoutPreset {
  const charts = preset.buildSteps.filter(({ component }) => component === "chart");
  return { ...preset, panelState: Object.fromEntries(charts.map(({ id, params }) => [id, params])) as PanelState };
}

import {
  type AddPanelOptions,
  createDockview,
  type DockviewApi,
  type IDockviewPanel,
  type SerializedDockview,
} from "dockview-react";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { type LayoutBuildStep, presetOf } from "../../state/workspace/layout-presets";
import { type ChosenAccount, showInPanel } from "../../state/workspace/panel-links";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import type { Role } from "../panel-props";
import { isPanelId, PANELS, type PanelId } from "../panels";
import { fittedModel, TAB_BAR_HEIGHT } from "./dock-fit";
import { joinLayout, joinMarketOnScreen, joinNewPanel } from "./join-market";
import { panelNeeds, textScale } from "./panel-needs";
import { type NewPanelKind, newPanel } from "./panel-records";
import { legacyTitleReplacement, panelTitle } from "./panel-titles";

/**
 * Returns how many panels a layout would show, or null if the layout is damaged. Tests this in a dock that isn't on the
 * screen.
 */
export function dockPanelCount(model: object): number | null {
  const createComponent = () => ({ element: document.createElement("div"), init: () => {} });
  const trial = createDockview(document.createElement("div"), { createComponent });
  try {
    trial.fromJSON(model as SerializedDockview);
    return trial.totalPanels;
  } catch (error) {
    console.error("[workspace] fromJSON failed:", error);
    return null;
  } finally {
    trial.dispose();
  }
}

/** Loads a layout and returns its grid. Throws if the model is damaged. */
export function loadDockModel(api: DockviewApi, model: object): SerializedDockview["grid"] {
  // Remove edge groups and pop-out windows. The terminal doesn't use them, but an imported layout may contain them, and
  // the dock library would keep an edge group even after another layout is loaded.
  const { edgeGroups: _, popoutGroups: __, ...usable } = model as SerializedDockview;
  api.fromJSON(fittedModel(usable, api));
  if (api.totalPanels === 0) throw new Error("no panel in the layout");
  const { registerPanel } = SymbolGroupStore.getState();
  for (const panel of api.panels) {
    const title = legacyTitleReplacement(panel.api.component, panel.title);
    if (title) panel.api.setTitle(title);
    registerPanel(panel.id);
  }
  return usable.grid;
}

export function buildPreset(api: DockviewApi, layoutName: string): void {
  const { buildSteps } = presetOf(layoutName);
  for (const step of buildSteps) {
    try {
      addStep(api, step);
    } catch (error) {
      console.error(`[workspace] failed to add panel '${step.id}':`, error);
    }
  }
  joinLayout(layoutName);
  shareWidth(api, buildSteps);
  api.getPanel("chart-main")?.api.setActive();
}

const isChart = ({ component }: { component: string }) => component === "chart";

const shownCharts = (api: DockviewApi): string[] =>
  api.panels.filter((panel) => isChart(panel.api) && panel.api.isVisible).map(({ id }) => id);

/**
 * Sets the widths of a preset's columns from left to right. This is needed because each new column has taken its space
 * from the column before it. In a small window, each column gets at least 40 % of the width that remains after the
 * columns before it.
 */
function shareWidth(api: DockviewApi, [first, ...others]: readonly LayoutBuildStep[]): void {
  const columns = others.filter((step) => step.initialWidth);
  let room = api.width;
  let wanted = columns.reduce((sum, { initialWidth = 0 }) => sum + initialWidth, 0);
  for (const step of first ? [first, ...columns] : []) {
    wanted -= step.initialWidth ?? 0;
    const width = Math.max(room - wanted, room * LEAST_SHARE);
    api.getPanel(step.id)?.api.setSize({ width });
    room -= width;
  }
}

const LEAST_SHARE = 0.4;

function addStep(api: DockviewApi, step: LayoutBuildStep): void {
  const { id, component, title, params, initialWidth, initialHeight, position } = step;
  const beside = position && api.getPanel(position.referenceId);
  // If the column is too low for both panels, they become tabs of one group.
  const isTab =
    position?.direction === "within" ||
    (beside && position?.direction !== "right" && !hasRoomInColumn(beside, component));
  const size = {
    ...(initialWidth ? { initialWidth } : {}),
    ...(initialHeight ? { initialHeight: heightBeside(beside, component, initialHeight) } : {}),
  };
  const place =
    position && ({ referencePanel: position.referenceId, direction: isTab ? "within" : position.direction } as const);
  api.addPanel({
    id,
    component,
    title,
    ...(params ? { params } : {}),
    ...(isTab ? {} : size),
    ...(place ? { position: place } : {}),
    // Add a new tab in the background, unless it is the order ticket (the only panel with the role "last").
    inactive: Boolean(isTab) && panelNeeds(component).role !== "last",
  });
}

/**
 * Returns the height for a panel that is added above or below the panel `beside`. In a low window, this is less than
 * `wanted`, so that `beside` keeps a part of its height (see `SHARE_BESIDE`).
 */
function heightBeside(beside: IDockviewPanel | undefined, component: string, wanted: number): number {
  const height = beside?.group.height ?? 0;
  const room = height * SHARE_BESIDE[panelNeeds(beside?.api.component ?? "").role];
  const comfort = Math.min(panelNeeds(component).comfort, height - NEIGHBOUR_HEIGHT);
  return Math.min(Math.max(wanted, comfort), room);
}

/**
 * A panel that is added above or below an existing panel gets at most this share of the existing panel's height. The
 * key is the role of the existing panel.
 */
const SHARE_BESIDE: Record<Role, number> = { gives: 0.5, keeps: 0.7, last: 0.3 };

/** A new panel gets more than its initial height only if the panel above or below it keeps at least this height. */
const NEIGHBOUR_HEIGHT = 320;

function hasRoomInColumn({ api: { component }, group }: IDockviewPanel, added: string): boolean {
  const needed = panelNeeds(component).least.height + panelNeeds(added).least.height;
  return group.height >= needed + 2 * TAB_BAR_HEIGHT * textScale();
}

/**
 * Brings the panel `id` to the front. If that panel is closed, brings the first additional panel of the same kind to
 * the front, such as "trade-1" for "trade". If that one is closed, too, opens the panel `id`.
 */
export function openDockPanel(api: DockviewApi, id: string, symbol?: string, account?: ChosenAccount): void {
  const open = findPanel(api, id);
  if (open) {
    if (symbol) showInPanel(open.id, symbol, account);
    open.api.setActive();
  } else if (isPanelId(id)) {
    // Choose the link group before adding the panel: the group comes from a visible chart, which the panel may cover.
    joinMarketOnScreen(id, shownCharts(api));
    if (symbol) showInPanel(id, symbol, account);
    addInPlace(api, id, { id, title: panelTitle(id) });
  }
}

/**
 * Adds a panel at its usual place (see `placeFor`). If the panel needs a new column or row, only the chart becomes
 * smaller.
 */
function addInPlace(api: DockviewApi, kind: PanelId, panel: Pick<AddPanelOptions, "id" | "title" | "params">): void {
  const docked = api.groups.filter((group) => group.api.location.type === "grid");
  const sizes = docked.map((group) => ({ group, width: group.width, height: group.height }));
  const { chart, ...place } = placeFor(api, kind);
  const { group: added } = api.addPanel({ ...panel, component: kind, ...place });
  const { initialWidth, initialHeight = 0 } = place;
  if (!chart) return;
  // The dock library takes the space for a new column or row from all groups after it, first from the order ticket. So
  // restore all sizes, and take the space only from the chart.
  for (const { group, width, height } of sizes) {
    const given = group === chart.group ? (initialWidth ?? initialHeight) : 0;
    group.api.setSize(initialWidth ? { width: width - given } : { height: height - given });
  }
  added.api.setSize(initialWidth ? { width: initialWidth } : { height: initialHeight });
}

const findPanel = (api: DockviewApi, id: string) => api.getPanel(id) ?? api.getPanel(`${id}-1`);

interface Place extends Pick<AddPanelOptions, "position" | "initialHeight" | "initialWidth"> {
  /** The chart that gives up space for a new column or row. */
  chart?: IDockviewPanel;
}

/**
 * Returns the usual place for this kind of panel, which depends on `beside` and `side` in `PANELS`. Without a place,
 * the dock library would put the new panel in front of the panel that the user has just used.
 */
function placeFor(api: DockviewApi, kind: PanelId): Place {
  const docked = api.panels.filter((panel) => panel.api.location.type === "grid");
  const charts = docked.filter((panel) => isChart(panel.api));
  const { activeTradePanelId } = TradeSourceStore.getState();
  const used = charts.find(({ id }) => id === activeTradePanelId) ?? charts[0];
  if (isChart({ component: kind }))
    return used ? { position: within(used) } : { position: { direction: "left" }, initialWidth: 0.7 * api.width };

  const free = docked.filter(({ group }) => !group.panels.some((panel) => isChart(panel.api)));
  const openAt = (home: string | undefined) =>
    free.find((panel) => panel.api.component === home) ?? free.find((panel) => homeOf(panel.api.component) === home);
  const home = homeOf(kind);
  const mate = openAt(home);
  if (mate) return { position: within(mate) };

  const { beside, side, size } = PANELS[isPanelId(home) ? home : kind];
  const neighbour = side && openAt(beside);
  if (neighbour)
    return hasRoomInColumn(neighbour, kind)
      ? {
          position: { referencePanel: neighbour, direction: side },
          initialHeight: heightBeside(neighbour, kind, size[1]),
        }
      : { position: within(neighbour) };

  if (!used) return { position: { direction: "right" } };
  const width = side ? size[0] : 460;
  const withRoomFor = (wanted: number) =>
    [used, ...charts].find(({ group }) => group.width >= panelNeeds("chart").least.width + wanted);
  // Panels that share a tab group with the positions go into a row below the chart. Panels with market data go there,
  // too, if no chart is wide enough to give up a column.
  if (home === "positions" || (home === "market" && !withRoomFor(panelNeeds(kind).least.width))) {
    const row = openAt("positions") ?? (hasRoomInColumn(used, kind) ? undefined : openAt("market"));
    if (row) return { position: within(row) };
    return { position: { referencePanel: used, direction: "below" }, initialHeight: 220, chart: used };
  }
  const chart = withRoomFor(width) ?? used;
  const initialWidth = Math.min(width, chart.group.width / 2);
  return { position: { referencePanel: chart, direction: "right" }, initialWidth, chart };
}

const within = (referencePanel: IDockviewPanel) => ({ referencePanel, direction: "within" }) as const;

/**
 * Returns the kind of panel whose tab group this panel belongs to. A panel that is placed above or below another one
 * has its own group.
 */
function homeOf(component: string): string | undefined {
  if (!isPanelId(component)) return undefined;
  const { beside, side } = PANELS[component];
  return side ? component : beside;
}

/**
 * Adds another panel of this kind, as a tab beside the last panel of the same kind. If there is none yet, the new panel
 * goes to its usual place.
 */
export function addNewDockPanel(api: DockviewApi, kind: NewPanelKind): void {
  const { last, ...panel } = newPanel(
    api.panels.map(({ id }) => id),
    kind,
  );
  joinNewPanel(panel.id, shownCharts(api), kind);
  try {
    if (last) api.addPanel({ ...panel, position: { referencePanel: last, direction: "within" } });
    else addInPlace(api, kind, panel);
    api.getPanel(panel.id)?.api.setActive();
  } catch (error) {
    console.error(`[workspace] failed to add ${kind === "chart" ? "new chart" : `${kind} panel`}:`, error);
  }
}

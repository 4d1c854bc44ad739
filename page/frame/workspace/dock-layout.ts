import {
  type AddPanelOptions,
  createDockview,
  type DockviewApi,
  type IDockviewPanel,
  type SerializedDockview,
} from "dockview-react";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import { type LayoutBuildStep, presetOf } from "../../state/workspace/layout-presets";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { isPanelId, PANELS, type PanelId } from "../panels";
import { fittedModel, TAB_BAR_HEIGHT } from "./dock-fit";
import type { Role } from "./dock-room";
import { joinLayout, joinMarketOnScreen } from "./join-market";
import { panelNeeds, textScale } from "./panel-needs";
import { NEW_PANELS, type NewPanelKind, nextPanelNumber } from "./panel-records";
import { legacyTitleReplacement, panelTitle } from "./panel-titles";

/** How many panels a layout would show, found out away from the screen; null for a damaged one. */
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

/** Fails on a damaged model. Answers the arrangement that it holds. */
export function loadDockModel(api: DockviewApi, model: object): SerializedDockview["grid"] {
  // The terminal has neither, and the kit would keep such an edge whatever is loaded or cleared later.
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
  for (const step of inOrderFor(api.height, buildSteps)) {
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
 * A row that is added before the columns goes across the whole window. A low one has no room for it below an order
 * ticket: there the columns come first, and the row stands below the chart alone.
 */
function inOrderFor(height: number, steps: readonly LayoutBuildStep[]): readonly LayoutBuildStep[] {
  const leastOf = ({ component }: LayoutBuildStep) => panelNeeds(component).least.height;
  const row = steps.find(({ position }) => position?.direction === "below");
  const needed = Math.max(...steps.map(leastOf)) + (row ? leastOf(row) : 0) + 2 * TAB_BAR_HEIGHT * textScale();
  if (height >= needed) return steps;
  const rank = ({ position }: LayoutBuildStep) => (!position ? 0 : position.direction === "right" ? 1 : 2);
  return [...steps].sort((one, other) => rank(one) - rank(other));
}

/** Each panel took its room from the one before it. From left to right they now get theirs, in a small window a fair share. */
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
  // Where a low window has no room for both, they become tabs, the more important one in front.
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
    // Of several tabs the first one is in front, or the order ticket.
    inactive: Boolean(isTab) && panelNeeds(component).role !== "last",
  });
}

/** In a low window the panel above or below must keep some lines, a chart its half, an order ticket the larger part. */
function heightBeside(beside: IDockviewPanel | undefined, component: string, wanted: number): number {
  const height = beside?.group.height ?? 0;
  const room = height * SHARE_BESIDE[panelNeeds(beside?.api.component ?? "").role];
  const comfort = Math.min(panelNeeds(component).comfort, height - NEIGHBOUR_HEIGHT);
  return Math.min(Math.max(wanted, comfort), room);
}

const SHARE_BESIDE: Record<Role, number> = { gives: 0.5, keeps: 0.7, last: 0.3 };

/** What the one beside it keeps before a panel becomes higher than a layout has it. */
const NEIGHBOUR_HEIGHT = 320;

function hasRoomInColumn({ api: { component }, group }: IDockviewPanel, added: string): boolean {
  const needed = panelNeeds(component).least.height + panelNeeds(added).least.height;
  return group.height >= needed + 2 * TAB_BAR_HEIGHT * textScale();
}

/** Brings this panel, or the one of that kind, to the front, or opens it. */
export function openDockPanel(api: DockviewApi, id: string): void {
  const open = findPanel(api, id);
  if (open) {
    open.api.setActive();
    return;
  }
  if (!isPanelId(id)) return;
  // Before it is added: it may cover the chart.
  joinMarketOnScreen(id, shownCharts(api));
  addInPlace(api, id, { id, title: panelTitle(id) });
}

/** Where the layouts have its kind, without taking room from anything but the chart. */
function addInPlace(api: DockviewApi, kind: PanelId, panel: Pick<AddPanelOptions, "id" | "title" | "params">): void {
  const docked = api.groups.filter((group) => group.api.location.type === "grid");
  const widths = docked.map((group) => ({ group, width: group.width }));
  const { chart, ...place } = placeFor(api, kind);
  const added = api.addPanel({ ...panel, component: kind, ...place });
  if (!place.initialWidth) return;
  // The kit takes a new column's room from all at its right, the order ticket first: here the chart alone gives it.
  const taken = { group: added.group, width: place.initialWidth };
  for (const { group, width } of [taken, ...widths])
    group.api.setSize({ width: group === chart?.group ? width - taken.width : width });
}

const findPanel = (api: DockviewApi, id: string) => api.getPanel(id) ?? api.getPanel(`${id}-1`);

interface Place extends Pick<AddPanelOptions, "position" | "initialHeight" | "initialWidth"> {
  /** That gives it a column of its width. */
  chart?: IDockviewPanel;
}

/** Where the layouts have it; the kit would cover the chart that the user has just touched. */
function placeFor(api: DockviewApi, kind: PanelId): Place {
  const home = homeOf(kind);
  const openAt = (place: string | undefined) =>
    place && (findPanel(api, place) ?? api.panels.find((panel) => homeOf(panel.api.component) === place));
  const used = api.getPanel(TradeSourceStore.getState().activeTradePanelId ?? "");
  const chart = [used, api.getPanel("chart-main"), ...api.panels].find((panel) => panel && isChart(panel.api));
  const width = chart?.group.width ?? 0;
  // A chart too narrow to give a column away keeps its width.
  const isNarrow = width < panelNeeds("chart").least.width + panelNeeds(kind).least.width;
  const mate = openAt(home) || (home === "market" && isNarrow && openAt("positions"));
  if (mate) return { position: { referencePanel: mate, direction: "within" } };

  const { beside, side, size } = PANELS[isPanelId(home) ? home : kind];
  const neighbour = side && openAt(beside);
  if (neighbour) {
    const direction = hasRoomInColumn(neighbour, kind) ? side : "within";
    const initialHeight = heightBeside(neighbour, kind, size[1]);
    return { position: { referencePanel: neighbour, direction }, ...(direction === side ? { initialHeight } : {}) };
  }
  if (!chart || isChart({ component: kind })) return {};
  return home === "positions"
    ? { position: { referencePanel: chart, direction: "below" }, initialHeight: 220 }
    : {
        position: { referencePanel: chart, direction: "right" },
        initialWidth: Math.min(side ? size[0] : 460, width / 2),
        chart,
      };
}

/** The panel whose group this one belongs to: its own, where it stands above or below another. */
function homeOf(component: string): string | undefined {
  if (!isPanelId(component)) return undefined;
  const { beside, side } = PANELS[component];
  return side ? component : beside;
}

/** One more panel of a kind, as a tab beside the last one of its kind. */
export function addNewDockPanel(api: DockviewApi, kind: NewPanelKind): void {
  const { title, params, group } = NEW_PANELS[kind];
  const { number, last } = nextPanelNumber(
    api.panels.map((panel) => panel.id),
    kind,
  );
  const panel = { id: `${kind}-${number}`, title: `${title} ${number}`, ...(params ? { params: { ...params } } : {}) };
  joinMarketOnScreen(panel.id, shownCharts(api), group);
  try {
    if (last) api.addPanel({ ...panel, component: kind, position: { referencePanel: last, direction: "within" } });
    else addInPlace(api, kind, panel);
    api.getPanel(panel.id)?.api.setActive();
  } catch (error) {
    console.error(`[workspace] failed to add ${kind === "chart" ? "new chart" : `${kind} panel`}:`, error);
  }
}

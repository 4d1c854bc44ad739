import {
  type AddPanelOptions,
  createDockview,
  type DockviewApi,
  type IDockviewPanel,
  type SerializedDockview,
} from "dockview-react";
import { TradeSourceStore } from "../../state/trade-route/trade-source-store";
import type { LinkGroup } from "../../state/types";
import { type LayoutBuildStep, presetOf } from "../../state/workspace/layout-presets";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { isPanelId, PANELS, type PanelId } from "../panels";
import { fittedModel, TAB_BAR_HEIGHT } from "./dock-fit";
import { joinMarketOnScreen } from "./join-market";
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
  const { buildSteps, panelGroups } = presetOf(layoutName);
  for (const step of inOrderFor(api.height, buildSteps)) {
    try {
      addStep(api, step);
      joinGroup(step, panelGroups?.[step.id]);
    } catch (error) {
      console.error(`[workspace] failed to add panel '${step.id}':`, error);
    }
  }
  const charts = buildSteps.filter(isChart).map(({ id }) => id);
  // The group of an earlier layout may have no chart in this one.
  for (const step of buildSteps) if (!isChart(step)) joinMarketOnScreen(step.id, charts);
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

function joinGroup({ id, params }: LayoutBuildStep, group: LinkGroup | undefined): void {
  const { setPanelGroup, registerPanel, groupTimeframes, setPanelTimeframe } = SymbolGroupStore.getState();
  if (group && group !== "none") {
    setPanelGroup(id, group);
    // Two charts of one group would otherwise show the same bars.
    const timeframe = params?.timeframe;
    if (typeof timeframe === "string" && timeframe !== groupTimeframes[group]) setPanelTimeframe(id, timeframe);
  }
  registerPanel(id);
}

function addStep(api: DockviewApi, step: LayoutBuildStep): void {
  const { id, component, title, params, initialWidth, initialHeight, position } = step;
  const beside = position && api.getPanel(position.referenceId);
  // Where a low window has no room for both, they become tabs, the more important one in front.
  const isTab = position?.direction === "within" || (beside && !hasRoomBelow(beside, step));
  // In a low window the panel above or below must keep some lines, a chart its half.
  const height = beside?.group.height ?? 0;
  const room = height * (beside?.api.component === "chart" ? 0.5 : 0.7);
  const comfort = Math.min(panelNeeds(component).comfort, height - NEIGHBOUR_HEIGHT);
  const size = {
    ...(initialWidth ? { initialWidth } : {}),
    ...(initialHeight ? { initialHeight: Math.min(Math.max(initialHeight, comfort), room) } : {}),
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

/** What the one beside it keeps before a panel becomes higher than a layout has it. */
const NEIGHBOUR_HEIGHT = 320;

function hasRoomBelow({ api: { component }, group }: IDockviewPanel, { component: added, position }: LayoutBuildStep) {
  if (position?.direction === "right") return true;
  const needed = panelNeeds(component).least.height + panelNeeds(added).least.height;
  return group.height >= needed + 2 * TAB_BAR_HEIGHT * textScale();
}

/** Brings the panel of that kind to the front, or opens it. */
export function openDockPanel(api: DockviewApi, id: PanelId): void {
  const open = findPanel(api, id);
  if (open) {
    open.api.setActive();
    return;
  }
  // Before it is added: it may cover the chart.
  joinMarketOnScreen(id, shownCharts(api));
  api.addPanel({ id, component: id, title: panelTitle(id), ...placeFor(api, id) });
}

const findPanel = (api: DockviewApi, id: string) => api.getPanel(id) ?? api.getPanel(`${id}-1`);

/** Where the layouts have it; the kit would cover the chart that the user has just touched. */
function placeFor(api: DockviewApi, id: PanelId): Pick<AddPanelOptions, "position" | "initialHeight" | "initialWidth"> {
  const besideOf = (kind: string) => (isPanelId(kind) ? PANELS[kind].beside : undefined);
  const beside = besideOf(id);
  if (!beside) return {};
  const neighbour = findPanel(api, beside) ?? api.panels.find((panel) => besideOf(panel.api.component) === beside);
  if (neighbour) return { position: { referencePanel: neighbour, direction: "within" } };
  const used = api.getPanel(TradeSourceStore.getState().activeTradePanelId ?? "");
  const chart = [used, api.getPanel("chart-main"), ...api.panels].find((panel) => panel && isChart(panel.api));
  if (!chart || (beside !== "positions" && beside !== "market")) return {};
  return beside === "positions"
    ? { position: { referencePanel: chart, direction: "below" }, initialHeight: 220 }
    : { position: { referencePanel: chart, direction: "right" }, initialWidth: Math.min(460, chart.group.width / 2) };
}

/** One more panel of a kind, as a tab beside the last one of its kind. */
export function addNewDockPanel(api: DockviewApi, kind: NewPanelKind): void {
  const { title, params, group } = NEW_PANELS[kind];
  const { number, last } = nextPanelNumber(
    api.panels.map((panel) => panel.id),
    kind,
  );
  const id = `${kind}-${number}`;
  joinMarketOnScreen(id, shownCharts(api), group);
  try {
    const panel = api.addPanel({
      id,
      component: kind,
      title: `${title} ${number}`,
      ...(params ? { params: { ...params } } : {}),
      ...(last ? { position: { referencePanel: last, direction: "within" } } : {}),
    });
    panel.api.setActive();
  } catch (error) {
    console.error(`[workspace] failed to add ${kind === "chart" ? "new chart" : `${kind} panel`}:`, error);
  }
}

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
export function openDockPanel(api: DockviewApi, id: string, symbol?: string, account?: ChosenAccount): void {
  const open = findPanel(api, id);
  if (open) {
    if (symbol) showInPanel(open.id, symbol, account);
    open.api.setActive();
  } else if (isPanelId(id)) {
    // Before it is added: it may cover the chart.
    joinMarketOnScreen(id, shownCharts(api));
    if (symbol) showInPanel(id, symbol, account);
    addInPlace(api, id, { id, title: panelTitle(id) });
  }
}

/** Where the layouts have its kind, without taking room from anything but the chart. */
function addInPlace(api: DockviewApi, kind: PanelId, panel: Pick<AddPanelOptions, "id" | "title" | "params">): void {
  const docked = api.groups.filter((group) => group.api.location.type === "grid");
  const sizes = docked.map((group) => ({ group, width: group.width, height: group.height }));
  const { chart, ...place } = placeFor(api, kind);
  const { group: added } = api.addPanel({ ...panel, component: kind, ...place });
  const { initialWidth, initialHeight = 0 } = place;
  if (!chart) return;
  // The kit takes the room from all that stand after it, the order ticket first: here the chart alone gives it.
  for (const { group, width, height } of sizes) {
    const given = group === chart.group ? (initialWidth ?? initialHeight) : 0;
    group.api.setSize(initialWidth ? { width: width - given } : { height: height - given });
  }
  added.api.setSize(initialWidth ? { width: initialWidth } : { height: initialHeight });
}

const findPanel = (api: DockviewApi, id: string) => api.getPanel(id) ?? api.getPanel(`${id}-1`);

interface Place extends Pick<AddPanelOptions, "position" | "initialHeight" | "initialWidth"> {
  /** That gives it a column of its width, or a row of its height. */
  chart?: IDockviewPanel;
}

/** Where the layouts have it; the kit would cover whatever the user has just touched. */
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
  // A chart too narrow to give a column away keeps its width.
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

/** The panel whose group this one belongs to: its own, where it stands above or below another. */
function homeOf(component: string): string | undefined {
  if (!isPanelId(component)) return undefined;
  const { beside, side } = PANELS[component];
  return side ? component : beside;
}

/** One more panel of a kind, as a tab beside the last one of its kind. */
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

import { isRecord } from "../../state/storage/create-store";
import { type LayoutBuildStep, presetOf } from "../../state/workspace/layout-presets";
import { isPanelId } from "../panel-ids";
import { PANELS } from "../panels";
import { NEW_PANELS, type NewPanelKind, nextPanelNumber, type PanelRecord } from "./panel-records";
import { panelTitle } from "./panel-titles";

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A window; its place is relative to the workspace's top left corner. */
export interface FloatPanel extends PanelRecord, Rect {
  /** The larger, the further in front. */
  z: number;
  minimized?: boolean;
  /** The user left a part of it beyond the workspace's edge, and finds it there again. */
  overhangs?: boolean;
}

export interface FloatModel {
  panels: FloatPanel[];
  /** What the next window to be raised gets. */
  nextZ: number;
}

export interface Area {
  width: number;
  height: number;
}

export const FLOAT_MIN_WIDTH = 240;
export const FLOAT_MIN_HEIGHT = 160;
export const FLOAT_TITLE_BAR_HEIGHT = 30;

const DEFAULT_SIZE = [420, 320] as const;

export function floatWindowSize(component: string, step?: Pick<LayoutBuildStep, "initialWidth" | "initialHeight">) {
  const [width, height] = (isPanelId(component) && PANELS.get(component)?.size) || DEFAULT_SIZE;
  return {
    width: Math.max(FLOAT_MIN_WIDTH, positive(step?.initialWidth) ?? width),
    height: Math.max(FLOAT_MIN_HEIGHT, positive(step?.initialHeight) ?? height),
  };
}

const positive = (value: unknown) => (typeof value === "number" && value > 0 ? value : undefined);

export function floatLayoutFromPreset(layoutName: string, room?: Area): FloatModel {
  return cascade(presetOf(layoutName).buildSteps, (step) => floatWindowSize(step.component, step), room);
}

export function floatLayoutFromPanels(panels: readonly PanelRecord[], room?: Area): FloatModel {
  return cascade(panels, (panel) => floatWindowSize(panel.component), room);
}

/** Charts step down a diagonal on the left; everything else stands in columns beside them, moved in where they would be cut off. */
function cascade<P extends PanelRecord>(
  panels: readonly P[],
  sizeOf: (panel: P) => { width: number; height: number },
  area?: Area,
) {
  const chart = { x: 24, y: 24 };
  const column = { x: 780, y: 24 };
  const placed = panels.map((panel, index): FloatPanel => {
    const { id, component, title, params } = panel;
    const place = component === "chart" ? { ...chart } : { ...column };
    if (component === "chart") {
      chart.x += 40;
      chart.y += 40;
    } else {
      column.y += 48;
      if (column.y > 520) {
        column.x += 360;
        column.y = 24;
      }
    }
    const rect = within({ ...place, ...sizeOf(panel) }, area);
    return { id, component, title, ...(params ? { params } : {}), ...rect, z: index + 1 };
  });
  return { panels: placed, nextZ: placed.length + 1 };
}

/** Keeps a piece of every window, and its whole title bar, within reach. */
export function clampRect(rect: Rect, area: Area): Rect {
  const width = Math.max(FLOAT_MIN_WIDTH, rect.width);
  const height = Math.max(FLOAT_MIN_HEIGHT, rect.height);
  return {
    width,
    height,
    x: between(rect.x, -(width - 120), Math.max(0, area.width - 80)),
    y: between(rect.y, 0, Math.max(0, area.height - FLOAT_TITLE_BAR_HEIGHT)),
  };
}

/** Where a window is shown: one that was seen whole on a larger screen is seen whole here too. */
export const shownRect = (panel: FloatPanel, area: Area): Rect =>
  panel.overhangs ? clampRect(panel, area) : within(panel, area);

/** Where the user has put it. */
export const placePanel = (model: FloatModel, id: string, rect: Rect, area: Area): FloatModel =>
  changePanel(model, id, { ...rect, overhangs: !isInside(rect, area) });

const isInside = ({ x, y, width, height }: Rect, area: Area) =>
  x >= 0 && y >= 0 && x + width <= area.width && y + height <= area.height;

/** Moved in so far, and cut where it must be, that it is seen whole. */
function within(rect: Rect, area: Area = { width: Number.POSITIVE_INFINITY, height: Number.POSITIVE_INFINITY }): Rect {
  const width = Math.max(FLOAT_MIN_WIDTH, Math.min(rect.width, area.width));
  const height = Math.max(FLOAT_MIN_HEIGHT, Math.min(rect.height, area.height));
  return {
    width,
    height,
    x: Math.max(0, Math.min(rect.x, area.width - width)),
    y: Math.max(0, Math.min(rect.y, area.height - height)),
  };
}

const between = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

/** Which edges a handle moves: "n" or "s" with "w" or "e". */
export type Edges = "n" | "s" | "w" | "e" | "nw" | "ne" | "sw" | "se";

/** The edge that isn't dragged stays where it is, also when the window has become as small as it may. */
export function resizeRect(start: Rect, edges: Edges, dx: number, dy: number): Rect {
  const rect = { ...start };
  if (edges.includes("e")) rect.width = start.width + dx;
  if (edges.includes("s")) rect.height = start.height + dy;
  if (edges.includes("w")) {
    rect.width = Math.max(FLOAT_MIN_WIDTH, start.width - dx);
    rect.x = start.x + start.width - rect.width;
  }
  if (edges.includes("n")) {
    rect.height = Math.max(FLOAT_MIN_HEIGHT, start.height - dy);
    rect.y = start.y + start.height - rect.height;
  }
  return rect;
}

export function changePanel(model: FloatModel, id: string, change: Partial<FloatPanel>): FloatModel {
  return { ...model, panels: model.panels.map((panel) => (panel.id === id ? { ...panel, ...change } : panel)) };
}

/** The same model when the window is in front already. */
export function raisePanel(model: FloatModel, id: string): FloatModel {
  const panel = model.panels.find((candidate) => candidate.id === id);
  if (!panel || panel.z === model.nextZ - 1) return model;
  return { ...changePanel(model, id, { z: model.nextZ }), nextZ: model.nextZ + 1 };
}

export function removePanel(model: FloatModel, id: string): FloatModel {
  return { ...model, panels: model.panels.filter((panel) => panel.id !== id) };
}

/** Brings the panel of that name forward, out of its title bar if need be, or opens it. */
export function openPanel(model: FloatModel, component: string, area?: Area): FloatModel {
  if (model.panels.some((panel) => panel.id === component))
    return changePanel(raisePanel(model, component), component, { minimized: false });
  const size = component === "chart" ? { width: 720, height: 460 } : { width: 380, height: 340 };
  return addPanel(model, { id: component, component, title: panelTitle(component) }, { x: 60, y: 60, ...size }, area);
}

const NEW_PANEL_PLACES: Record<NewPanelKind, Rect> = {
  chart: { x: 80, y: 80, width: 720, height: 460 },
  positions: { x: 120, y: 120, width: 760, height: 320 },
  trade: { x: 160, y: 100, width: 380, height: 560 },
};

export function addNewPanel(model: FloatModel, kind: NewPanelKind, area?: Area): { model: FloatModel; id: string } {
  const ids = model.panels.map((panel) => panel.id);
  const { number } = nextPanelNumber(ids, kind);
  const { title, params = {} } = NEW_PANELS[kind];
  const panel = { id: `${kind}-${number}`, component: kind, title: `${title} ${number}`, params: { ...params } };
  return { model: addPanel(model, panel, NEW_PANEL_PLACES[kind], area), id: panel.id };
}

function addPanel(model: FloatModel, panel: PanelRecord, place: Rect, area?: Area): FloatModel {
  const offset = (model.panels.length % 8) * 28;
  const rect = within({ ...place, x: place.x + offset, y: place.y + offset }, area);
  const added = { ...panel, ...rect, z: model.nextZ };
  return { panels: [...model.panels, added], nextZ: model.nextZ + 1 };
}

/** What a stored or imported model still says without its damaged windows; null when all were damaged. */
export function repairFloatModel(value: unknown): FloatModel | null {
  if (!isRecord(value) || !Array.isArray(value.panels)) return null;
  const seen = new Set<string>();
  const panels = value.panels.flatMap((entry: unknown): FloatPanel[] => {
    if (!isRecord(entry) || typeof entry.id !== "string" || !entry.id || seen.has(entry.id)) return [];
    const { id, component, title, params, minimized, overhangs, x, y, width, height, z } = entry;
    const numbers = { x, y, width, height, z };
    if (!isPanelId(component) || !Object.values(numbers).every(Number.isFinite)) return [];
    seen.add(id);
    return [
      {
        id,
        component,
        title: typeof title === "string" ? title : panelTitle(component),
        ...(isRecord(params) ? { params } : {}),
        ...(minimized === true ? { minimized } : {}),
        ...(overhangs === true ? { overhangs } : {}),
        ...(numbers as Rect & { z: number }),
      },
    ];
  });
  if (panels.length === 0 && value.panels.length > 0) return null;
  const highest = Math.max(0, ...panels.map((panel) => panel.z));
  const nextZ = typeof value.nextZ === "number" && value.nextZ > highest ? value.nextZ : highest + 1;
  return { panels, nextZ };
}

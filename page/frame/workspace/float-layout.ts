import { isRecord } from "../../../src/page-api/is-record";
import { type LayoutBuildStep, presetOf } from "../../state/workspace/layout-presets";
import { isPanelId, PANELS } from "../panels";
import { coversTicket, freePlace, freePlaces, hidesTicket, hidesTicketOrChart, type PlacedWindow } from "./free-places";
import { panelNeeds } from "./panel-needs";
import { type NewPanelKind, newPanel, type PanelRecord } from "./panel-records";
import { panelTitle } from "./panel-titles";
import {
  type Area,
  clampRect,
  FLOAT_MIN_HEIGHT,
  FLOAT_MIN_WIDTH,
  FLOAT_TITLE_BAR_HEIGHT,
  isInside,
  type Rect,
  within,
} from "./window-rect";

/** A window of the workspace. Its position is relative to the top left corner of the workspace. */
export interface FloatPanel extends PanelRecord, Rect {
  /** Windows with a higher number are in front of those with a lower number. */
  z: number;
  minimized?: boolean;
  /** True if the user has moved a part of the window beyond the edge of the workspace. The window then stays there. */
  overhangs?: boolean;
}

export interface FloatModel {
  panels: FloatPanel[];
  /** The `z` of the next window that comes to the front. */
  nextZ: number;
}

const DEFAULT_SIZE = [420, 320] as const;

export function floatWindowSize(component: string, step?: Pick<LayoutBuildStep, "initialWidth" | "initialHeight">) {
  const [width, height] = (isPanelId(component) && PANELS[component].size) || DEFAULT_SIZE;
  return atLeastUsable(component, {
    width: positive(step?.initialWidth) ?? width,
    height: positive(step?.initialHeight) ?? height,
  });
}

/** Enlarges a new window if its panel would be too small for trading. The panel's trading buttons are disabled then. */
function atLeastUsable<S extends Area>(component: string, size: S): S {
  const least = leastFrame(component);
  return { ...size, width: Math.max(size.width, least.width), height: Math.max(size.height, least.height) };
}

const positive = (value: unknown) => (typeof value === "number" && value > 0 ? value : undefined);

export function floatLayoutFromPreset(layoutName: string, room?: Area): FloatModel {
  return cascade(presetOf(layoutName).buildSteps, (step) => floatWindowSize(step.component, step), room);
}

export function floatLayoutFromPanels(panels: readonly PanelRecord[], room?: Area): FloatModel {
  return cascade(panels, (panel) => floatWindowSize(panel.component), room);
}

/** Places charts diagonally on the left, and all other windows in columns beside them. */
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
    return { id, component, title, ...(params ? { params } : {}), ...place, ...sizeOf(panel), z: index + 1 };
  });
  return { panels: area ? inRoom(placed, area) : placed, nextZ: placed.length + 1 };
}

/** Places all windows side by side if one of them would be cut off or would cover the order ticket. */
function inRoom(panels: FloatPanel[], area: Area): FloatPanel[] {
  const windows = panels.map((panel) => placedWindow(panel.component, panel));
  if (panels.every((panel) => isInside(panel, area)) && !coversTicket(windows)) return panels;
  const places = freePlaces(windows, area);
  return panels.map((panel, index) => ({ ...panel, ...places[index] }));
}

function placedWindow(component: string, { x, y, width, height }: Rect): PlacedWindow {
  const isTicket = panelNeeds(component).role === "last";
  return { x, y, width, height, least: leastFrame(component), isTicket, isChart: component === "chart" };
}

/** Returns the smallest size of a window in which the panel can show everything important. */
function leastFrame(component: string): Area {
  const { least } = panelNeeds(component);
  return {
    width: Math.max(FLOAT_MIN_WIDTH, least.width + BORDERS),
    height: Math.max(FLOAT_MIN_HEIGHT, least.height + FLOAT_TITLE_BAR_HEIGHT + BORDERS),
  };
}

const BORDERS = 2;

/**
 * Returns where a window is shown. If the whole window was visible on a larger screen, it is moved so that it is also
 * completely visible here.
 */
export const shownRect = (panel: FloatPanel, area: Area): Rect =>
  panel.overhangs ? clampRect(panel, area) : within(panel, area);

/** Returns the model with the window moved to `rect`, the place that the user has chosen. */
export const placePanel = (model: FloatModel, id: string, rect: Rect, area: Area): FloatModel =>
  changePanel(model, id, { ...rect, overhangs: !isInside(rect, area) });

export function changePanel(model: FloatModel, id: string, change: Partial<FloatPanel>): FloatModel {
  return { ...model, panels: model.panels.map((panel) => (panel.id === id ? { ...panel, ...change } : panel)) };
}

/** Brings a window to the front. Returns the same model if the window is already in front. */
export function raisePanel(model: FloatModel, id: string): FloatModel {
  const panel = model.panels.find((candidate) => candidate.id === id);
  if (!panel || panel.z === model.nextZ - 1) return model;
  return { ...changePanel(model, id, { z: model.nextZ }), nextZ: model.nextZ + 1 };
}

export function removePanel(model: FloatModel, id: string): FloatModel {
  return { ...model, panels: model.panels.filter((panel) => panel.id !== id) };
}

/**
 * Brings a panel to the front, restores it if it is minimised, and moves it back if a part of it is beyond the edge of
 * the workspace. If there is no such panel, opens it.
 */
export function openPanel(model: FloatModel, component: string, area?: Area): FloatModel {
  if (model.panels.some((panel) => panel.id === component))
    return changePanel(raisePanel(model, component), component, { minimized: false, overhangs: false });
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
  const { last: _, ...panel } = newPanel(ids, kind);
  return { model: addPanel(model, panel, NEW_PANEL_PLACES[kind], area), id: panel.id };
}

function addPanel(model: FloatModel, panel: PanelRecord, place: Rect, area?: Area): FloatModel {
  const offset = (model.panels.length % 8) * 28;
  const wanted = within(atLeastUsable(panel.component, { ...place, x: place.x + offset, y: place.y + offset }), area);
  const others = area ? model.panels.map((other) => placedWindow(other.component, visibleRect(other, area))) : [];
  const rect =
    area && hidesTicketOrChart(wanted, others)
      ? freePlace(placedWindow(panel.component, wanted), others, area)
      : wanted;
  const next = { panels: [...model.panels, { ...panel, ...rect, z: model.nextZ }], nextZ: model.nextZ + 1 };
  // If there was no free space, the new window may cover an order ticket. So bring the order ticket to the front.
  return area ? withTicketsInFront(next, area) : next;
}

/**
 * Brings order tickets to the front if a small workspace moves other windows over them. Call when the size of the
 * workspace has changed.
 */
export const fitModel = (model: FloatModel, area: Area): FloatModel =>
  model.panels.every((panel) => panel.overhangs || isInside(panel, area)) ? model : withTicketsInFront(model, area);

function withTicketsInFront(model: FloatModel, area: Area): FloatModel {
  const windows = model.panels.map((panel) => ({
    ...placedWindow(panel.component, visibleRect(panel, area)),
    id: panel.id,
    z: panel.z,
  }));
  const isHidden = (ticket: (typeof windows)[number]) =>
    windows.some((other) => !other.isTicket && other.z > ticket.z && hidesTicket(other, [ticket]));
  return windows.filter(isHidden).reduce((changed, { id }) => raisePanel(changed, id), model);
}

function visibleRect(panel: FloatPanel, area: Area): Rect {
  const rect = shownRect(panel, area);
  return panel.minimized ? { ...rect, height: FLOAT_TITLE_BAR_HEIGHT } : rect;
}

/**
 * Returns a stored or imported model without its damaged windows. Returns null if the model is invalid, or if all its
 * windows are damaged.
 */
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

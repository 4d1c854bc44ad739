import { type Area, FLOAT_TITLE_BAR_HEIGHT, type Rect } from "./window-rect";

export interface PlacedWindow extends Rect {
  /** The smallest size at which the panel can show everything important. */
  least: { width: number; height: number };
  /** True for an order ticket. No window may cover it, and it keeps its size. */
  isTicket: boolean;
  /** True for a chart. New windows open beside charts if there is enough space. */
  isChart: boolean;
}

const GAP = 8;
const SHARES = [1, 0.9, 0.8, 0.7, 0.6, 0.5, 0.4];
/**
 * A covered title bar counts more than other covered parts, because a window with a visible title bar can still be
 * reached.
 */
const TITLE_WEIGHT = 20;
const TICKET_WEIGHT = 10_000;
const CHART_WEIGHT = 10;

export const coversTicket = (windows: readonly PlacedWindow[]): boolean =>
  windows.some((window, index) => hidesTicket(window, windows.slice(0, index)));

export const hidesTicket = (window: Rect, others: readonly PlacedWindow[]): boolean =>
  others.some((other) => other.isTicket && sharedArea(window, other) > 0);

export const hidesTicketOrChart = (window: Rect, others: readonly PlacedWindow[]): boolean =>
  others.some((other) => (other.isTicket || other.isChart) && sharedArea(window, other) > 0);

/**
 * Returns places for all windows side by side, as large as possible. If there isn't enough space, the windows overlap
 * as little as possible.
 */
export function freePlaces(windows: readonly PlacedWindow[], area: Area): Rect[] {
  let best = { rects: [] as Rect[], cost: Number.POSITIVE_INFINITY };
  for (const share of SHARES)
    for (const order of [inTurn, largestFirst]) {
      const found = placeAll(
        windows.map((window) => shrunk(window, share, area)),
        order,
        area,
      );
      if (found.cost < best.cost) best = found;
      if (best.cost === 0) return enlarged(best.rects, windows, area);
    }
  return enlarged(best.rects, windows, area);
}

/**
 * Returns a place for one more window. It covers no order ticket, no chart if possible, and as little as possible of
 * the other windows. The window gets smaller only if necessary.
 */
export function freePlace(window: PlacedWindow, others: readonly PlacedWindow[], area: Area): Rect {
  const places = SHARES.map(
    (share) => cheapestPlace(shrunk({ ...window, isTicket: false }, share, area), others, area).rect,
  );
  const free = [hidesTicketOrChart, hidesTicket].flatMap((hides) => places.filter((place) => !hides(place, others)));
  return free[0] ?? places.at(-1) ?? window;
}

function shrunk(window: PlacedWindow, share: number, area: Area): PlacedWindow {
  const { least, isTicket } = window;
  const sizeOf = (side: "width" | "height") => {
    const wanted = isTicket ? Math.max(window[side], least[side]) : window[side];
    return Math.min(
      isTicket ? wanted : Math.round(Math.max(wanted * share, Math.min(wanted, least[side]))),
      area[side],
    );
  };
  return { ...window, width: sizeOf("width"), height: sizeOf("height") };
}

type Order = (one: PlacedWindow, other: PlacedWindow) => number;
const inTurn: Order = () => 0;
const largestFirst: Order = (one, other) => other.width * other.height - one.width * one.height;

/**
 * Returns a place for each window. Order tickets get their places first, at the right edge. `cost` tells how much the
 * windows cover each other.
 */
function placeAll(windows: readonly PlacedWindow[], order: Order, area: Area): { rects: Rect[]; cost: number } {
  const placed = new Map<PlacedWindow, PlacedWindow>();
  let cost = 0;
  for (const window of [...windows].sort(
    (one, other) => Number(other.isTicket) - Number(one.isTicket) || order(one, other),
  )) {
    const found = cheapestPlace(window, [...placed.values()], area);
    placed.set(window, { ...window, ...found.rect });
    cost += found.cost;
  }
  const rectOf = ({ x, y, width, height }: Rect): Rect => ({ x, y, width, height });
  return { rects: windows.map((window) => rectOf(placed.get(window) ?? window)), cost };
}

/**
 * Enlarges each window into the free space beside and below it, up to its original size. This is needed because
 * `freePlaces` makes the windows smaller by one common factor, even those with enough space.
 */
function enlarged(rects: readonly Rect[], windows: readonly PlacedWindow[], area: Area): Rect[] {
  const result = rects.map((rect) => ({ ...rect }));
  for (const [index, rect] of result.entries()) {
    const wanted = windows[index];
    if (!wanted || wanted.isTicket) continue;
    const others = result.filter((other) => other !== rect);
    if (others.some((other) => sharedArea(rect, other) > 0)) continue;
    const right = others.filter((other) => other.x >= rect.x + rect.width && isBeside(rect, other, "y", "height"));
    const end = Math.min(area.width, ...right.map(({ x }) => x)) - GAP;
    rect.width = Math.max(rect.width, Math.min(wanted.width, end - rect.x));
    const below = others.filter((other) => other.y >= rect.y + rect.height && isBeside(rect, other, "x", "width"));
    const bottom = Math.min(area.height, ...below.map(({ y }) => y)) - GAP;
    rect.height = Math.max(rect.height, Math.min(wanted.height, bottom - rect.y));
  }
  return result;
}

const isBeside = (one: Rect, other: Rect, from: "x" | "y", size: "width" | "height") =>
  one[from] < other[from] + other[size] && other[from] < one[from] + one[size];

function cheapestPlace({ width, height, isTicket }: PlacedWindow, others: readonly PlacedWindow[], area: Area) {
  const [right, bottom] = [area.width - width, area.height - height];
  const inside = (places: number[], last: number) => [
    ...new Set(places.map((place) => Math.max(0, Math.min(Math.max(place, GAP), last - GAP)))),
  ];
  const columns = others.flatMap(({ x, width: taken }) => [x, x + taken + GAP, x - width - GAP]);
  const rows = others.flatMap(({ y, height: taken }) => [y, y + FLOAT_TITLE_BAR_HEIGHT, y + taken + GAP]);
  const xs = inside(isTicket ? [right] : [0, right, ...columns], right).sort((one, other) => one - other);
  const ys = inside([0, bottom, ...rows], bottom).sort((one, other) => one - other);
  let best = { rect: { x: 0, y: 0, width, height }, cost: Number.POSITIVE_INFINITY };
  for (const y of ys)
    for (const x of xs) {
      const rect = { x, y, width, height };
      const cost = others.reduce((sum, other) => sum + costOf(rect, other), 0);
      if (cost < best.cost) best = { rect, cost };
    }
  return best;
}

const costOf = (rect: Rect, other: PlacedWindow) =>
  sharedArea(rect, other) * (other.isTicket ? TICKET_WEIGHT : other.isChart ? CHART_WEIGHT : 1) +
  sharedArea(rect, { ...other, height: FLOAT_TITLE_BAR_HEIGHT }) * TITLE_WEIGHT;

function sharedArea(one: Rect, other: Rect): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return Math.max(0, width) * Math.max(0, height);
}

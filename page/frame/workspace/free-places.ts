import { type Area, FLOAT_TITLE_BAR_HEIGHT, type Rect } from "./window-rect";

export interface PlacedWindow extends Rect {
  /** Below this it can't show all that it must. */
  least: { width: number; height: number };
  /** Nothing may lie over it, and it keeps its size. */
  isTicket: boolean;
}

const GAP = 8;
const SHARES = [1, 0.9, 0.8, 0.7, 0.6, 0.5, 0.4];
/** A window can still be reached by its title. */
const TITLE_WEIGHT = 20;
const TICKET_WEIGHT = 1000;

export const coversTicket = (windows: readonly PlacedWindow[]): boolean =>
  windows.some(
    (ticket, index) => ticket.isTicket && windows.slice(index + 1).some((later) => sharedArea(ticket, later) > 0),
  );

/** Places for all windows beside each other: as large as they may be for that, and where even that is too much, overlapping the least. */
export function freePlaces(windows: readonly PlacedWindow[], area: Area): Rect[] {
  let best = { rects: [] as Rect[], cost: Number.POSITIVE_INFINITY };
  for (const share of SHARES) {
    const found = placeAll(
      windows.map((window) => shrunk(window, share, area)),
      area,
    );
    if (found.cost < best.cost) best = found;
    if (best.cost === 0) break;
  }
  return best.rects;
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

/** The ticket chooses first, at the upper right; the others in turn. */
function placeAll(windows: readonly PlacedWindow[], area: Area): { rects: Rect[]; cost: number } {
  const placed = new Map<PlacedWindow, PlacedWindow>();
  let cost = 0;
  for (const window of [...windows].sort((one, other) => Number(other.isTicket) - Number(one.isTicket))) {
    const found = cheapestPlace(window, [...placed.values()], area);
    placed.set(window, { ...window, ...found.rect });
    cost += found.cost;
  }
  const rectOf = ({ x, y, width, height }: Rect): Rect => ({ x, y, width, height });
  return { rects: windows.map((window) => rectOf(placed.get(window) ?? window)), cost };
}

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
  sharedArea(rect, other) * (other.isTicket ? TICKET_WEIGHT : 1) +
  sharedArea(rect, { ...other, height: FLOAT_TITLE_BAR_HEIGHT }) * TITLE_WEIGHT;

function sharedArea(one: Rect, other: Rect): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return Math.max(0, width) * Math.max(0, height);
}

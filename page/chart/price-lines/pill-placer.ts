import type { Box } from "../../ui/box";
import type { PriceLine } from "../price-line";
import { PriceOrder } from "../texts/price-order";
import type { TextRank, TextRoom } from "../texts/text-room";
import { isPlanned, priceLineColor } from "./look";
import { type Band, freeBand, layoutPriceLinePills, PILL_GAP_PX } from "./pill-layout";

interface Pill {
  element: HTMLElement;
  width: number;
  height: number;
  /** The y coordinate in the element's style. Null while the pill is hidden, undefined before it was placed. */
  shownAt: number | null | undefined;
  /** The distance from the chart's left edge, in px. */
  start: number;
}

/** The lines of a chart, and the current scale of its price axis. */
export interface PillScene {
  lines: readonly PriceLine[];
  yOf(price: number): number | null;
  /** The pill that is being dragged. It follows the pointer, and no other pill makes room for it. */
  dragged: { id: string | null; y: number | null };
}

export const PILL_RANKS = ["own", "reckoned", "ai"] as const satisfies readonly TextRank[];
type PillRank = (typeof PILL_RANKS)[number];

const INSET_PX = 4;
const REMOVE_PX = 32;
/**
 * The largest distance between a pill and its line. Further away, it would be unclear which line the pill belongs to.
 */
const REACH_PX = 66;

/** Places the pills at their prices. This happens each time the chart is drawn, so only changed styles are written. */
export class PillPlacer {
  private readonly _pills = new Map<string, Pill>();
  private readonly _sizes: ResizeObserver;
  /**
   * For the left and for the right edge of the chart: an object that keeps the pills in the order of their prices. Both
   * are created again for each repaint, which passes a new `room`.
   */
  private _orders: { room: TextRoom; left: PriceOrder; right: PriceOrder } | undefined;

  constructor(changed: () => void) {
    this._sizes = new ResizeObserver(() => this._measure() && changed());
  }

  /** Measures all pills. Returns true if the size of at least one pill has changed. */
  private _measure(): boolean {
    let isOther = false;
    for (const pill of this._pills.values()) isOther = measure(pill) || isOther;
    return isOther;
  }

  add(id: string, element: HTMLElement): () => void {
    const pill: Pill = { element, width: 0, height: 0, shownAt: undefined, start: 0 };
    this._pills.set(id, pill);
    this._sizes.observe(element);
    return () => {
      this._sizes.unobserve(element);
      if (this._pills.get(id) === pill) this._pills.delete(id);
    };
  }

  place(rank: PillRank, room: TextRoom, { lines, yOf, dragged }: PillScene): void {
    if (this._orders?.room !== room) {
      this._orders = { room, left: new PriceOrder(), right: new PriceOrder() };
      // Measure the pills now, because their texts may have changed with the price. If only the ResizeObserver noticed
      // their new sizes, the chart would be drawn a second time.
      this._measure();
    }
    const shown = lines.flatMap((line) => {
      const pill = this._pills.get(line.id);
      if (!pill || rankOf(line) !== rank) return [];
      if (line.id !== dragged.id) return [{ line, pill, y: yOf(line.price) }];
      show(pill, dragged.y ?? yOf(line.price));
      return [];
    });
    const placeColumn = rank === "own" ? spread : fillIn;
    for (const isRight of [false, true]) {
      const column = shown.filter(({ line }) => isAtRight(line) === isRight);
      if (column.length > 0) placeColumn(column, room, isRight, isRight ? this._orders.right : this._orders.left);
    }
  }
}

interface Placed {
  line: PriceLine;
  pill: Pill;
  /** The y coordinate of the line's price. */
  y: number | null;
}

/** Places the pills of the user's own positions, orders and alerts. Pills that would overlap are moved apart. */
function spread(column: readonly Placed[], room: TextRoom, isRight: boolean, order: PriceOrder): void {
  const starts = column.map((placed) => (isRight ? 0 : startOf(placed, room)));
  const leftOut: Placed[] = [];
  for (const start of new Set(starts)) {
    const beside = column.filter((_, at) => starts[at] === start);
    const pills = beside.map(({ pill, line, y }) => ({ y, height: pill.height, weight: weightOf(line) }));
    const places = layoutPriceLinePills(pills, room.ground.height, bandOf(beside, room, isRight, start));
    preferSent(beside, places);
    for (const [at, placed] of beside.entries()) {
      const { pill, y: wanted } = placed;
      const y = places[at] ?? null;
      if (y !== null && wanted !== null) {
        const box = boxOf(pill, y, room, isRight, start);
        room.claim(box);
        order.note(wanted, box);
      }
      if (y === null && isInside(wanted, room)) leftOut.push(placed);
      show(pill, y, start);
    }
  }
  if (leftOut.length > 0) tellLeftOut(leftOut, column, room, isRight);
}

/**
 * Exchanges the places of two pills with the same price if the pill of a planned level is nearer to the line than the
 * pill of a position or order. The order ticket can have the same stop as a position, and a user who drags the pill at
 * the line wants to move the position's stop.
 */
function preferSent(column: readonly Placed[], places: (number | null)[]): void {
  const distance = (at: number) => Math.abs((places[at] ?? Number.POSITIVE_INFINITY) - (column[at]?.y ?? 0));
  for (const [planned, { line, y }] of column.entries()) {
    const sent = isPlanned(line) ? column.findIndex((other) => other.y === y && !isPlanned(other.line)) : -1;
    if (sent < 0 || distance(sent) <= distance(planned)) continue;
    [places[planned], places[sent]] = [places[sent] ?? null, places[planned] ?? null];
  }
}

const COUNT_PX = 40;

/**
 * Writes the number of pills that don't fit, such as "+15", beside the other pills. So the user knows that some are
 * missing.
 */
function tellLeftOut(leftOut: readonly Placed[], column: readonly Placed[], room: TextRoom, isRight: boolean): void {
  const [{ line, pill }] = leftOut as [Placed];
  const width = Math.max(...column.map((placed) => placed.pill.width)) + COUNT_PX;
  const { left, right, ...rows } = boxOf({ ...pill, width }, room.ground.height - pill.height / 2, room, isRight);
  const box = isRight ? { ...rows, left, right: left + COUNT_PX } : { ...rows, left: right - COUNT_PX, right };
  const look = { font: "bold 12px sans-serif", colour: priceLineColor(line) };
  room.write(`+${leftOut.length}`, look, room.aboveOrBelow(box, PILL_GAP_PX));
}

const isInside = (y: number | null, { ground }: TextRoom): y is number => y !== null && y >= 0 && y <= ground.height;

/**
 * Returns how far from the chart's left edge a pill begins, in px. Usually, that is 0. But if a control, such as a
 * list, covers the pill's place, and the pill would have to move too far up or down, the pill begins at the right edge
 * of the control.
 */
function startOf({ pill, y }: Placed, room: TextRoom): number {
  if (y === null) return 0;
  const { left, right } = boxOf(pill, y, room, false);
  const { controls, width, height } = room.ground;
  const list = controls.find((box) => box.left < right && left < box.right && box.top < y && y < box.bottom);
  if (!list || list.right + right > width) return 0;
  const way = list.top + list.bottom < height ? list.bottom - y : y - list.top;
  return way > REACH_PX ? list.right : 0;
}

/**
 * Places the less important pills where there is still room near their lines, and hides the others. These are the pills
 * of calculated prices, such as break-evens, and those of the AI trader. A pill never moves beyond the next line,
 * because it would then seem to belong to that line.
 */
function fillIn(column: readonly Placed[], room: TextRoom, isRight: boolean, order: PriceOrder): void {
  const band = bandOf(column, room, isRight);
  for (const { pill, y } of column) {
    const box = isInside(y, room) ? room.take(placesNear(pill, y)) : null;
    if (y !== null && box) order.note(y, box);
    show(pill, box && (box.top + box.bottom) / 2);
  }

  function placesNear(pill: Pill, y: number): Box[] {
    const half = pill.height / 2;
    const wanted = Math.min(Math.max(y, band.top + half), band.bottom - half);
    // The places from `aboveOrBelow` avoid only other texts and controls, but the newest candles can be in the way,
    // too. So also try places above and below the line, in steps of half a pill's height.
    const steps = [1, -1, 2, -2, 3, -3, 4, -4, 5, -5, 6, -6];
    return [
      ...room.aboveOrBelow(boxOf(pill, wanted, room, isRight), PILL_GAP_PX),
      ...steps.map((step) => boxOf(pill, wanted + step * half, room, isRight)),
    ]
      .filter(({ top, bottom }) => top >= band.top && bottom <= band.bottom && Math.abs(top + half - y) <= REACH_PX)
      .filter((box) => order.allows(y, box) && !column.some((other) => isLost(box, y, other.y)));
  }
}

/**
 * Returns true if a pill in this box would seem to belong to another line. `y` and `other` are the y coordinates of the
 * pill's own line and of the other line.
 */
const isLost = ({ top, bottom }: Box, y: number, other: number | null) =>
  other !== null && !(top < y && y < bottom) && Math.min(y, top) < other && other < Math.max(y, bottom);

function boxOf(
  { width, height }: Pick<Pill, "width" | "height">,
  y: number,
  room: TextRoom,
  isRight: boolean,
  start = 0,
): Box {
  const left = isRight ? room.ground.width - INSET_PX - width : start + INSET_PX;
  return { left, right: left + width, top: y - height / 2, bottom: y + height / 2 };
}

function bandOf(column: readonly Placed[], room: TextRoom, isRight: boolean, start = 0): Band {
  const width = Math.max(...column.map(({ pill }) => pill.width));
  return freeBand(room.ground.controls, boxOf({ width, height: 0 }, 0, room, isRight, start), room.ground.height);
}

const isAtRight = ({ kind, schildOrt }: PriceLine) => kind === "entry" && schildOrt === "rechts";

function rankOf({ kind, source }: PriceLine): PillRank {
  if (source === "ki") return "ai";
  if (kind === "be" || kind === "tranche") return "reckoned";
  return "own";
}

/** Returns how important a pill is. Stops come first, because users must not see a position without its stop. */
const weightOf = ({ kind, source }: PriceLine) =>
  kind === "sl" ? 3 : source === "position" ? 2 : source === "alert" ? 0 : 1;

/**
 * Measures a pill, with a fixed width for its remove button. The real button grows when it asks for a second click, and
 * the pills must not move before that click. Returns false if the size hasn't changed.
 */
function measure(pill: Pill): boolean {
  const text = pill.element.firstElementChild as HTMLElement | null;
  const width = (text?.offsetWidth ?? 0) + REMOVE_PX;
  const height = pill.element.offsetHeight;
  if (width === pill.width && height === pill.height) return false;
  Object.assign(pill, { width, height });
  return true;
}

function show(pill: Pill, place: number | null, start = pill.start): void {
  const at = place === null ? null : Math.round(place);
  if (at === pill.shownAt && start === pill.start) return;
  Object.assign(pill, { shownAt: at, start });
  const { style } = pill.element;
  style.marginLeft = `${start}px`;
  style.visibility = at === null ? "hidden" : "visible";
  if (at !== null) style.transform = `translateY(${at}px) translateY(-50%)`;
}

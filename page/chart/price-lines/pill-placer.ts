import type { Box } from "../../ui/box";
import type { PriceLine } from "../price-line";
import { PriceOrder } from "../texts/price-order";
import type { TextRank, TextRoom } from "../texts/text-room";
import { priceLineColor } from "./look";
import { type Band, freeBand, layoutPriceLinePills, PILL_GAP_PX } from "./pill-layout";

interface Pill {
  element: HTMLElement;
  width: number;
  height: number;
  /** What its style says; undefined before the first time. */
  shownAt: number | null | undefined;
  /** How far from the chart's left edge. */
  start: number;
}

/** The lines of a chart as it lies now. */
export interface PillScene {
  lines: readonly PriceLine[];
  yOf(price: number): number | null;
  /** It follows the pointer, and none makes room for it. */
  dragged: { id: string | null; y: number | null };
}

export const PILL_RANKS = ["own", "reckoned", "ai"] as const satisfies readonly TextRank[];
type PillRank = (typeof PILL_RANKS)[number];

const INSET_PX = 4;
const REMOVE_PX = 32;
/** So far from its price a pill that isn't the trader's own still tells which line it belongs to. */
const REACH_PX = 66;

/** Puts the pills where their prices are. Called at every drawing of the chart, so it writes only what has changed. */
export class PillPlacer {
  private readonly _pills = new Map<string, Pill>();
  private readonly _sizes: ResizeObserver;
  /** Of the drawing that goes on, for the left and the right end. */
  private _orders: { room: TextRoom; left: PriceOrder; right: PriceOrder } | undefined;

  constructor(changed: () => void) {
    this._sizes = new ResizeObserver(() => this._measure() && changed());
  }

  /** Whether one has grown or shrunk since. */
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
      // What is written on them may be as new as the price: waiting for the observer, each would draw the chart twice.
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
  /** Of its price. */
  y: number | null;
}

/** The trader's own pills, his alerts among them, make room for each other. */
function spread(column: readonly Placed[], room: TextRoom, isRight: boolean, order: PriceOrder): void {
  const starts = column.map((placed) => (isRight ? 0 : startOf(placed, room)));
  const leftOut: Placed[] = [];
  for (const start of new Set(starts)) {
    const beside = column.filter((_, at) => starts[at] === start);
    const pills = beside.map(({ pill, line, y }) => ({ y, height: pill.height, weight: weightOf(line) }));
    const places = layoutPriceLinePills(pills, room.ground.height, bandOf(beside, room, isRight, start));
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

const COUNT_PX = 40;

/** Beside the column, as "+15": nobody may take those that he sees for all. */
function tellLeftOut(leftOut: readonly Placed[], column: readonly Placed[], room: TextRoom, isRight: boolean): void {
  const [{ line, pill }] = leftOut as [Placed];
  const width = Math.max(...column.map((placed) => placed.pill.width)) + COUNT_PX;
  const { left, right, ...rows } = boxOf({ ...pill, width }, room.ground.height - pill.height / 2, room, isRight);
  const box = isRight ? { ...rows, left, right: left + COUNT_PX } : { ...rows, left: right - COUNT_PX, right };
  const look = { font: "bold 12px sans-serif", colour: priceLineColor(line) };
  room.write(`+${leftOut.length}`, look, room.aboveOrBelow(box, PILL_GAP_PX));
}

const isInside = (y: number | null, { ground }: TextRoom): y is number => y !== null && y >= 0 && y <= ground.height;

/** Clear of a list over the chart, the pill of a line behind it would stand too far away: it stands beside the list. */
function startOf({ pill, y }: Placed, room: TextRoom): number {
  if (y === null) return 0;
  const { left, right } = boxOf(pill, y, room, false);
  const { controls, width, height } = room.ground;
  const list = controls.find((box) => box.left < right && left < box.right && box.top < y && y < box.bottom);
  if (!list || list.right + right > width) return 0;
  const way = list.top + list.bottom < height ? list.bottom - y : y - list.top;
  return way > REACH_PX ? list.right : 0;
}

/** All others take what is left near their prices, up to the next one's line: there they would seem to belong to that. */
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
    // The newest candles may be in the way, too.
    const steps = [1, -1, 2, -2, 3, -3, 4, -4, 5, -5, 6, -6];
    return [
      ...room.aboveOrBelow(boxOf(pill, wanted, room, isRight), PILL_GAP_PX),
      ...steps.map((step) => boxOf(pill, wanted + step * half, room, isRight)),
    ]
      .filter(({ top, bottom }) => top >= band.top && bottom <= band.bottom && Math.abs(top + half - y) <= REACH_PX)
      .filter((box) => order.allows(y, box) && !column.some((other) => isLost(box, y, other.y)));
  }
}

/** Away from its own line, the box lies on the other one or beyond it. */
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

/** Without its stop nobody should look at a position. */
const weightOf = ({ kind, source }: PriceLine) =>
  kind === "sl" ? 3 : source === "position" ? 2 : source === "alert" ? 0 : 1;

/** Without the button that removes: it grows when it asks, and nothing may move under the second click. */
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

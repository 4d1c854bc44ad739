import { shallow } from "zustand/shallow";
import type { BookSnapshot } from "../../feeds/streams/books";
import { subscribeOrderBook } from "../../feeds/streams/subscribe";
import { marketDigits } from "../../feeds/use-known-accounts";
import { clamp } from "../../state/numbers";
import { steadyNow } from "../../state/when";
import { SharpCanvas } from "../canvas/sharp-canvas";
import { themeLook } from "../canvas/theme-look";
import type { ResolvedOrderflowSource } from "../source/orderflow-source";
import type { OrderflowUnit } from "../source/orderflow-store";
import { LadderSide } from "./ladder-side";
import {
  DOM_AGGREGATION_STEPS,
  DOM_ROW_HEIGHTS,
  type LadderWindow,
  ladderWindow,
  reachedOffset,
} from "./ladder-window";
import { paintLadder } from "./paint-ladder";
import { detectTickSize } from "./tick-size";

/** The part of the ladder's state that the controls around the canvas display. */
export interface LadderFacts {
  /** "empty" means that an order book was received, but contains no orders. */
  state: "loading" | "ready" | "empty";
  /** The number of ticks that are combined into one step. */
  multiplier: number;
  /** The size of one step, as a price difference. */
  step: number;
  isAuto: boolean;
  isSpreadVisible: boolean;
  /** Seconds since the last order book was received. Null while the book is recent enough to count as current. */
  oldSeconds: number | null;
}

export interface LadderTexts {
  unit: OrderflowUnit;
  words: { spread: string; mid: string };
}

const DOM_RENDER_COALESCE_MS = 150;
const DOM_INTERACTION_HOLD_MS = 5000;
/**
 * If an order book is older than this, the panel shows its age. While a book changes, every exchange sends it at least
 * once a second.
 */
const OLD_MS = 5000;
const AGE_MS = 1000;
/** The ladder scrolls back to the spread smoothly. After each `GLIDE_MS`, this share of the distance is left. */
const GLIDE = 0.65;
const GLIDE_MS = 60;
const ARRIVED = 0.05;

/**
 * Paints the order book of one market as a ladder of prices. Books arrive so often that they are painted on a canvas,
 * without rendering the panel each time.
 */
export class Ladder {
  private readonly _canvas = new SharpCanvas((context, width, height) => this._paint(context, width, height));
  private _element: HTMLCanvasElement | null = null;
  private readonly _asks = new LadderSide("ask");
  private readonly _bids = new LadderSide("bid");
  private _texts: LadderTexts = { unit: "usd", words: { spread: "", mid: "" } };
  private _symbol = "";

  private _book: BookSnapshot | null = null;
  /** True if the ladder must be built again before the next paint. */
  private _mustBuild = false;
  private _bookAt = 0;
  private _timer: ReturnType<typeof setTimeout> | undefined;
  /** The smallest price step seen so far. A book with few orders may show only larger steps. */
  private _tick = Number.POSITIVE_INFINITY;

  private _aggregation = 0;
  private _rowSize = 1;
  private _isAuto = true;
  private _offset = 0;
  private _heldUntil = 0;
  private _holdTimer: ReturnType<typeof setTimeout> | undefined;
  private _paintedAt = 0;

  private _facts: LadderFacts = {
    state: "loading",
    multiplier: DOM_AGGREGATION_STEPS[0],
    step: 0,
    isAuto: true,
    isSpreadVisible: true,
    oldSeconds: null,
  };
  private readonly _listeners = new Set<() => void>();

  /** Shows the order book of this market. Returns a function that ends this. */
  follow(
    symbol: string,
    { exchange, marketType }: Pick<ResolvedOrderflowSource, "exchange" | "marketType">,
  ): () => void {
    const ending = new AbortController();
    this._symbol = symbol;
    this._tick = Number.POSITIVE_INFINITY;
    this.centre();
    this._forget();
    void subscribeOrderBook(
      symbol,
      "50",
      (book) => this._receive(book),
      ending.signal,
      exchange,
      marketType,
      () => this._forget(),
    );
    const ageTimer = setInterval(() => this._tellAge(), AGE_MS);
    return () => {
      ending.abort();
      clearInterval(ageTimer);
      clearTimeout(this._timer);
      clearTimeout(this._holdTimer);
      this._timer = undefined;
    };
  }

  attach(canvas: HTMLCanvasElement): () => void {
    this._element = canvas;
    return this._canvas.attach(canvas);
  }

  setInSight(isInSight: boolean): void {
    this._canvas.setInSight(isInSight);
  }

  setTexts(texts: LadderTexts): void {
    this._texts = texts;
    this._canvas.redraw();
  }

  get book(): BookSnapshot | null {
    return this._book;
  }

  get rowHeight(): number {
    return DOM_ROW_HEIGHTS[this._rowSize] ?? 20;
  }

  get offset(): number {
    return this._offset;
  }

  /** Moves the ladder to where the user scrolls, and stops the automatic return to the spread for a few seconds. */
  scrollTo(offset: number): void {
    const window = this._windowAt(offset, this._element?.clientHeight ?? 0);
    this._offset = reachedOffset(this._asks.buckets.count, window);
    this._heldUntil = steadyNow() + DOM_INTERACTION_HOLD_MS;
    clearTimeout(this._holdTimer);
    this._holdTimer = setTimeout(() => this._canvas.redraw(), DOM_INTERACTION_HOLD_MS);
    this._canvas.redraw();
  }

  centre(): void {
    this._offset = 0;
    this._heldUntil = 0;
    this._canvas.redraw();
  }

  toggleAuto(): void {
    this._isAuto = !this._isAuto;
    this._tell({ isAuto: this._isAuto });
    this._canvas.redraw();
  }

  changeAggregation(by: number): void {
    this._aggregation = within(this._aggregation + by, DOM_AGGREGATION_STEPS);
    this._mustBuild = true;
    this._tell({ multiplier: this._multiplier });
    this._canvas.redraw();
  }

  changeRowSize(by: number): void {
    this._rowSize = within(this._rowSize + by, DOM_ROW_HEIGHTS);
    this._canvas.redraw();
  }

  subscribe = (listener: () => void): (() => void) => {
    this._listeners.add(listener);
    return () => void this._listeners.delete(listener);
  };

  getFacts = (): LadderFacts => this._facts;

  private get _multiplier(): number {
    return DOM_AGGREGATION_STEPS[this._aggregation] ?? 1;
  }

  private _receive(book: BookSnapshot): void {
    this._book = book;
    this._bookAt = steadyNow();
    this._mustBuild = true;
    this._redrawSoon();
  }

  private _redrawSoon(): void {
    this._timer ??= setTimeout(() => {
      this._timer = undefined;
      if (this._mustBuild && this._book) {
        const isEmpty = this._book.bids.length + this._book.asks.length === 0;
        this._tell({ state: isEmpty ? "empty" : "ready", oldSeconds: null });
      }
      this._canvas.redraw();
    }, DOM_RENDER_COALESCE_MS);
  }

  /**
   * Removes the current order book. Call when the next book can't be compared with it, because it belongs to another
   * market or comes after a long silence.
   */
  private _forget(): void {
    clearTimeout(this._timer);
    this._timer = undefined;
    this._book = null;
    this._asks.clear();
    this._bids.clear();
    this._tell({ state: "loading", oldSeconds: null });
  }

  private _tellAge(): void {
    const age = steadyNow() - this._bookAt;
    if (this._book) this._tell({ oldSeconds: age > OLD_MS ? Math.floor(age / 1000) : null });
  }

  private _tell(change: Partial<LadderFacts>): void {
    const next = { ...this._facts, ...change };
    if (shallow(next, this._facts)) return;
    this._facts = next;
    for (const listener of this._listeners) listener();
  }

  private _windowAt(offset: number, height: number): LadderWindow {
    return ladderWindow(this._asks.buckets.count, this._bids.buckets.count, offset, height, this.rowHeight);
  }

  private _build(book: BookSnapshot, now: number): void {
    this._mustBuild = false;
    this._tick = Math.min(this._tick, detectTickSize(book));
    const step = this._tick * this._multiplier;
    if (step !== this._facts.step) {
      this._asks.clear();
      this._bids.clear();
    }
    this._asks.take(book.asks, step, now);
    this._bids.take(book.bids, step, now);
    this._tell({ step });
  }

  private _paint(context: CanvasRenderingContext2D, width: number, height: number): void {
    const { _book: book, _element: element } = this;
    if (!book || !element) return;
    const now = steadyNow();
    if (this._mustBuild) this._build(book, now);
    const isGliding = this._glide(now);
    const askCount = this._asks.buckets.count;
    const window = this._windowAt(this._offset, height);
    const [ask, bid] = [book.asks[0]?.price, book.bids[0]?.price];
    const hasBoth = ask !== undefined && bid !== undefined;
    const isFlashing = paintLadder(
      context,
      width,
      height,
      {
        ...this._texts,
        asks: this._asks,
        bids: this._bids,
        step: this._facts.step,
        spread: hasBoth ? ask - bid : null,
        mid: hasBoth ? (ask + bid) / 2 : null,
        window,
        rowHeight: this.rowHeight,
        digits: marketDigits(this._symbol, bid),
        now,
      },
      themeLook(element),
    );
    this._tell({ isSpreadVisible: askCount >= window.first && askCount < window.first + window.visible });
    if (isGliding) this._canvas.redraw();
    // There is nearly always a flashing level. Repainting in each frame would be too expensive, so wait a little.
    else if (isFlashing) this._redrawSoon();
  }

  /** Moves the ladder back to the spread if the user hasn't moved it for a while. Returns true while it still moves. */
  private _glide(now: number): boolean {
    const passed = Math.min(GLIDE_MS, now - this._paintedAt);
    this._paintedAt = now;
    if (!this._isAuto || this._offset === 0 || now < this._heldUntil) return false;
    this._offset *= GLIDE ** (passed / GLIDE_MS);
    if (Math.abs(this._offset) < ARRIVED) this._offset = 0;
    return this._offset !== 0;
  }
}

const within = (index: number, list: readonly unknown[]) => clamp(index, 0, list.length - 1);

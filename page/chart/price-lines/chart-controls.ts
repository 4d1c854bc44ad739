import type { Band } from "./pill-layout";

/** Marks what holds buttons and choices that lie on a chart: no pill may cover them. */
export const CHART_CONTROLS = { "data-chart-controls": true } as const;

const CONTROLS = "[data-chart-controls] :is(button, select, input)";
/** Without the button that removes: it grows when it asks, and nothing may move under the second click. */
const PILL_TEXTS = "[data-price-line] > :first-child";
const REMOVE_PX = 32;

interface Place extends Band {
  left: number;
  right: number;
}

/** Knows where the buttons on a chart are. Reads the page only after something has changed there. */
export class ChartControls {
  private readonly _mutations: MutationObserver;
  private readonly _sizes: ResizeObserver;
  private readonly _holders = new WeakSet<Element>();
  private _places: readonly Place[] | null = null;
  private _width = 0;
  private _reach = 0;

  constructor(
    private readonly _area: HTMLElement,
    changed: () => void,
  ) {
    const forget = () => {
      this._places = null;
      changed();
    };
    this._mutations = new MutationObserver(forget);
    this._mutations.observe(_area, { childList: true, subtree: true });
    this._sizes = new ResizeObserver(forget);
    this._sizes.observe(_area);
  }

  /** What they leave free beside the left edge, and beside the right one too if asked. */
  freeBand(paneHeight: number, isRightToo: boolean): Band {
    const band = { top: 0, bottom: paneHeight };
    if (!Number.isFinite(paneHeight)) return band;
    this._places ??= this._measure();
    for (const { top, bottom, left, right } of this._places) {
      const isInWay = left < this._reach || (isRightToo && right > this._width - this._reach);
      if (!isInWay || top >= paneHeight) continue;
      if (top + bottom < paneHeight) band.top = Math.max(band.top, bottom);
      else band.bottom = Math.min(band.bottom, top);
    }
    return band;
  }

  end(): void {
    this._mutations.disconnect();
    this._sizes.disconnect();
  }

  private _measure(): Place[] {
    const area = this._area.getBoundingClientRect();
    this._width = area.width;
    const texts = [...this._area.querySelectorAll<HTMLElement>(PILL_TEXTS)];
    this._reach = Math.max(0, ...texts.map((text) => text.offsetWidth)) + REMOVE_PX;
    // They grow with the text too.
    for (const holder of this._area.querySelectorAll("[data-chart-controls]")) {
      if (this._holders.has(holder)) continue;
      this._holders.add(holder);
      this._sizes.observe(holder);
    }
    return [...this._area.querySelectorAll(CONTROLS)].flatMap((control) => {
      const { left, right, top, bottom, height } = control.getBoundingClientRect();
      if (height === 0) return [];
      const [x, y] = [area.left, area.top];
      return [{ left: left - x, right: right - x, top: top - y - GAP_PX, bottom: bottom - y + GAP_PX }];
    });
  }
}

const GAP_PX = 4;

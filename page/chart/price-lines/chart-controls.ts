import type { Box } from "../../ui/box";

/** Marks what holds buttons and choices that lie on a chart: no text may cover them. */
export const CHART_CONTROLS = { "data-chart-controls": true } as const;

/** A list counts as a whole: what is scrolled out of it covers nothing. */
const CONTROLS =
  "[data-chart-controls] :is(section, button, select, input, label, small):not([data-chart-controls] section *)";
const GAP_PX = 4;

/** Knows where the buttons on a chart are. Reads the page only after something has changed there. */
export class ChartControls {
  private readonly _mutations: MutationObserver;
  private readonly _sizes: ResizeObserver;
  private readonly _holders = new WeakSet<Element>();
  private _boxes: readonly Box[] | null = null;
  private _below = 0;

  constructor(
    private readonly _area: HTMLElement,
    private readonly _changed: () => void,
  ) {
    const forget = () => this._forget();
    this._mutations = new MutationObserver(forget);
    this._mutations.observe(_area, { childList: true, subtree: true });
    this._sizes = new ResizeObserver(forget);
    this._sizes.observe(_area);
  }

  readonly boxes = (): readonly Box[] => {
    this._boxes ??= this._measure();
    return this._boxes;
  };

  /** Those at the lower edge stand on the candles' old end, not on the indicators below: `height` is what lies there. */
  keepAbove(height: number): void {
    if (height === this._below) return;
    this._below = height;
    this._area.style.setProperty("--below-candles", `${height}px`);
    this._forget();
  }

  end(): void {
    this._mutations.disconnect();
    this._sizes.disconnect();
  }

  private _forget(): void {
    this._boxes = null;
    this._changed();
  }

  private _measure(): Box[] {
    const area = this._area.getBoundingClientRect();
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

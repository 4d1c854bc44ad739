import type { Box } from "../../ui/box";

/** Attributes for an element with buttons or other controls on top of a chart. The chart then places no texts there. */
export const CHART_CONTROLS = { "data-chart-controls": true } as const;

/** Selects the controls. A `section` counts as one control, because its entries can be scrolled out of view. */
const CONTROLS =
  "[data-chart-controls] :is(section, button, select, input, label, small):not([data-chart-controls] section *)";
const GAP_PX = 4;

/** Measures where the controls on top of a chart are. Measures again only after an element on the chart has changed. */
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

  /**
   * Moves the controls at the chart's lower edge up, so that they don't cover the time axis or the panes of indicators.
   * `height` is the height of everything below the candles, in px.
   */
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
    // Watch the containers of the controls too, because their size can change with their text.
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

import type { IPanePrimitive } from "lightweight-charts";
import { type ChartApi, quietly } from "../kit";

/**
 * Calls listeners right after the chart library has drawn a frame, still in the same frame. So everything that the
 * listeners place moves together with the candles. There are no calls while nothing changes, or while the chart is
 * hidden behind another tab.
 */
export class ChartFrames {
  private readonly _listeners = new Set<() => void>();
  private _chart: ChartApi | null = null;
  private _redraw: (() => void) | null = null;
  private _isDue = false;

  /** From now on, calls the listeners when `chart` is drawn, and no longer when the previous chart is drawn. */
  follow(chart: ChartApi): void {
    this._chart = chart;
    const primitive: IPanePrimitive = {
      attached: ({ requestUpdate }) => {
        this._redraw = requestUpdate;
      },
      // The chart library calls this for each frame, unless only the crosshair has moved.
      updateAllViews: () => this._drawn(chart),
    };
    chart.panes()[0]?.attachPrimitive(primitive);
  }

  readonly onFrame = (listener: () => void): (() => void) => {
    this._listeners.add(listener);
    this.requestFrame();
    return () => this._listeners.delete(listener);
  };

  /**
   * Redraws the chart, so that the listeners are called. Use this for changes that the chart library doesn't notice.
   */
  readonly requestFrame = (): void => {
    if (this._listeners.size > 0 && this._isOnPage()) quietly(() => this._redraw?.());
  };

  private _drawn(chart: ChartApi): void {
    if (this._isDue || this._listeners.size === 0 || chart !== this._chart) return;
    this._isDue = true;
    // Wait until the chart library has finished, because the axes get their final widths and scales only then.
    queueMicrotask(this._run);
  }

  private readonly _run = (): void => {
    this._isDue = false;
    if (this._isOnPage()) this._listeners.forEach(call);
  };

  private _isOnPage(): boolean {
    return quietly(() => this._chart?.chartElement().isConnected) ?? false;
  }
}

const call = (listener: () => void) => listener();

import type { IPanePrimitive } from "lightweight-charts";
import { type ChartApi, quietly } from "../kit";

/**
 * The one frame loop of a chart: the kit's own. Listeners are called right after the kit has drawn, in the same frame,
 * so that what they place sticks to the candles. While nothing moves, or the chart lies behind another tab, they rest.
 */
export class ChartFrames {
  private readonly _listeners = new Set<() => void>();
  private _chart: ChartApi | null = null;
  private _redraw: (() => void) | null = null;
  private _isDue = false;

  /** Follows this chart from now on. */
  follow(chart: ChartApi): void {
    this._chart = chart;
    const primitive: IPanePrimitive = {
      attached: ({ requestUpdate }) => {
        this._redraw = requestUpdate;
      },
      // Called once in every drawing that is more than a move of the crosshair.
      updateAllViews: () => this._drawn(chart),
    };
    chart.panes()[0]?.attachPrimitive(primitive);
  }

  readonly onFrame = (listener: () => void): (() => void) => {
    this._listeners.add(listener);
    this.requestFrame();
    return () => this._listeners.delete(listener);
  };

  /** For a change that the kit knows nothing of. */
  readonly requestFrame = (): void => {
    if (this._listeners.size > 0 && this._isOnPage()) quietly(() => this._redraw?.());
  };

  private _drawn(chart: ChartApi): void {
    if (this._isDue || this._listeners.size === 0 || chart !== this._chart) return;
    this._isDue = true;
    // By then the axes have their final widths and scales.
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

const EVERY_MS = 200;

/** Tells at most every 200 ms that the newest bar has moved, and never keeps its last move back. */
export class PriceSignal {
  private readonly _listeners = new Set<() => void>();
  private _lastMs = Number.NEGATIVE_INFINITY;
  private _timer: ReturnType<typeof setTimeout> | undefined;

  readonly onPrice = (listener: () => void): (() => void) => {
    this._listeners.add(listener);
    return () => this._listeners.delete(listener);
  };

  changed(): void {
    if (this._timer !== undefined || this._listeners.size === 0) return;
    const wait = this._lastMs + EVERY_MS - performance.now();
    if (wait > 0) this._timer = setTimeout(this._tell, wait);
    else this._tell();
  }

  private readonly _tell = (): void => {
    this._timer = undefined;
    this._lastMs = performance.now();
    this._listeners.forEach(call);
  };
}

const call = (listener: () => void) => listener();

import { BeatView } from "../../state/beat";

const EVERY_MS = 200;

/** Calls its listeners at most every 200 ms while the newest bar changes, and always after the last change. */
export class PriceSignal {
  private readonly _listeners = new Set<() => void>();
  private readonly _view = new BeatView(() => this._listeners.forEach(call));

  readonly onPrice = (listener: () => void): (() => void) => {
    this._listeners.add(listener);
    return () => this._listeners.delete(listener);
  };

  changed(): void {
    if (this._listeners.size > 0) this._view.changed(EVERY_MS);
  }
}

const call = (listener: () => void) => listener();

import { quietly } from "./quietly";

export type Listener<T> = (value: T) => void;

/**
 * Shares one subscription between all its listeners, because each further subscription to the main process would copy
 * every value into the page once more. The subscription exists while there are listeners.
 */
export class SharedPush<T> {
  // Always replace this list instead of changing it, so that a listener can be removed while `send` runs.
  private _listeners: readonly Listener<T>[] = [];
  private _end: (() => void) | null = null;

  constructor(private readonly _subscribe: (listener: Listener<T>) => (() => void) | undefined) {}

  get size(): number {
    return this._listeners.length;
  }

  /** Adds a listener. Returns a function that removes it. */
  add(listener: Listener<T>): () => void {
    this._listeners = [...this._listeners, listener];
    this._end ??= this._open();
    let listed = true;
    return () => {
      if (!listed) return;
      listed = false;
      const at = this._listeners.indexOf(listener);
      this._listeners = this._listeners.filter((_, index) => index !== at);
      if (this._listeners.length === 0) this._close();
    };
  }

  readonly send = (value: T): void => {
    const listeners = this._listeners;
    for (let at = 0; at < listeners.length; at++) {
      try {
        (listeners[at] as Listener<T>)(value);
      } catch {
        // Ignore the error, so that the other listeners still get the value.
      }
    }
  };

  private _open(): (() => void) | null {
    return quietly(() => this._subscribe(this.send)) ?? null;
  }

  private _close(): void {
    const end = this._end;
    this._end = null;
    // The main process may have ended the subscription already, so ignore errors.
    quietly(() => end?.());
  }
}

import { quietly } from "./quietly";

export type Listener<T> = (value: T) => void;

/**
 * One subscription at the host for any number of listeners: each further one at the host would have every value
 * copied into the page once more. It exists while somebody listens.
 */
export class SharedPush<T> {
  // Replaced, never changed, so that a listener may leave while a value is on its way.
  private _listeners: readonly Listener<T>[] = [];
  private _end: (() => void) | null = null;

  constructor(private readonly _subscribe: (listener: Listener<T>) => (() => void) | undefined) {}

  get size(): number {
    return this._listeners.length;
  }

  /** Answers the function that removes the listener. */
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
        // One broken view must not cut the others off.
      }
    }
  };

  private _open(): (() => void) | null {
    return quietly(() => this._subscribe(this.send)) ?? null;
  }

  private _close(): void {
    const end = this._end;
    this._end = null;
    // The host may have dropped the subscription already.
    quietly(() => end?.());
  }
}

import { steadyNow } from "../when";
import { AuthStore } from "./auth-store";
import { LIST_LAG_MS } from "./list-lag";

/**
 * Remembers the changes that the server has confirmed, until its lists certainly show them. Without this class, an
 * order that was just cancelled would be listed again, and a stop that was just moved would return to its old price.
 */
export class Confirmed<T> {
  private readonly _changes = new Map<string, { change: T; at: number }>();

  constructor() {
    // The changes belong to the signed-in user.
    AuthStore.subscribe(() => this._changes.clear());
  }

  /** Call when the server has confirmed a change of the thing with this key, before any view requests new data. */
  note(key: string, change: T): void {
    this._changes.set(key, { change, at: steadyNow() });
  }

  /**
   * Returns the last confirmed change if the answer to a request may still lack it. `askedAt` is the `steadyNow` time
   * at which the request was sent. Undefined if there is no change, or if the answer certainly contains it.
   */
  get(key: string, askedAt: number): T | undefined {
    const last = this._changes.get(key);
    if (last && askedAt - last.at < LIST_LAG_MS) return last.change;
    this._changes.delete(key);
    return undefined;
  }

  /** Returns all changes that the answer may lack, by key. */
  all(askedAt: number): ReadonlyMap<string, T> {
    const isLacking = (key: string) => this.get(key, askedAt) !== undefined;
    return new Map([...this._changes].filter(([key]) => isLacking(key)).map(([key, { change }]) => [key, change]));
  }
}

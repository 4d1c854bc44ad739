import { steadyNow } from "../when";
import { AuthStore } from "./auth-store";

/** For this long after a change, an answer of the server may still contain the old data. */
const SHOWN_LATE_MS = 10_000;

/**
 * Remembers the changes that the server has confirmed, until its lists certainly show them. Without this class, an order
 * that was just cancelled would be listed again, and a stop that was just moved would return to its old price.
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

  /** Returns the last confirmed change. Undefined if there is none, or if the server's lists certainly show it. */
  get(key: string): T | undefined {
    const last = this._changes.get(key);
    if (last && steadyNow() - last.at < SHOWN_LATE_MS) return last.change;
    this._changes.delete(key);
    return undefined;
  }
}

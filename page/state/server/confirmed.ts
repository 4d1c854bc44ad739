import { steadyNow } from "../when";
import { AuthStore } from "./auth-store";
import { LIST_LAG_MS } from "./list-lag";

/** Older changes are forgotten, because all lists have been read again since. */
const KEPT_MS = 3_600_000;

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
    const now = steadyNow();
    for (const [old, { at }] of this._changes) if (now - at > KEPT_MS) this._changes.delete(old);
    this._changes.set(key, { change, at: now });
  }

  /**
   * Returns the last confirmed change of each thing, by key, if the answer to a request may still lack it. `askedAt` is
   * the `steadyNow` time at which the request was sent.
   */
  since(askedAt: number): ReadonlyMap<string, T> {
    const lacking = [...this._changes].filter(([, { at }]) => askedAt - at < LIST_LAG_MS);
    return new Map(lacking.map(([key, { change }]) => [key, change]));
  }

  /** Waits for an answer of the server. Returns it after `add` has added the changes that the answer may lack. */
  async addTo<A>(asked: Promise<A>, add: (answer: A, changes: ReadonlyMap<string, T>) => A): Promise<A> {
    const askedAt = steadyNow();
    const answer = await asked;
    return add(answer, this.since(askedAt));
  }
}

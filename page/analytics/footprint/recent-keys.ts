const DROPPED = 5000;
/** The records of an hour, which are told again when a part of them couldn't be read, and what is traded meanwhile. */
const MOST_KEYS = 80_000;

/** Remembers the keys that were heard of last, up to a bound. */
export class RecentKeys {
  private readonly _keys = new Set<string>();

  has(key: string): boolean {
    if (!this._keys.delete(key)) return false;
    this._keys.add(key);
    return true;
  }

  add(key: string): void {
    this._keys.add(key);
    if (this._keys.size <= MOST_KEYS) return;
    let left = DROPPED;
    for (const old of this._keys) {
      if (left-- === 0) break;
      this._keys.delete(old);
    }
  }
}

const DROPPED = 5000;

/** Remembers the newest keys, up to a bound. */
export class RecentKeys {
  private readonly _keys = new Set<string>();

  constructor(private readonly _most = 30_000) {}

  has(key: string): boolean {
    return this._keys.has(key);
  }

  add(key: string): void {
    this._keys.add(key);
    if (this._keys.size <= this._most) return;
    let left = DROPPED;
    for (const old of this._keys) {
      if (left-- === 0) break;
      this._keys.delete(old);
    }
  }
}

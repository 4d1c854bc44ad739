/** Remembers the keys that were added or found last. If there are more than `_most`, removes the oldest sixteenth. */
export class RecentKeys {
  private readonly _keys = new Set<string>();

  constructor(private readonly _most: number) {}

  has(key: string): boolean {
    if (!this._keys.delete(key)) return false;
    this._keys.add(key);
    return true;
  }

  add(key: string): void {
    this._keys.add(key);
    if (this._keys.size <= this._most) return;
    let left = this._most / 16;
    for (const old of this._keys) {
      if (left-- <= 0) break;
      this._keys.delete(old);
    }
  }
}

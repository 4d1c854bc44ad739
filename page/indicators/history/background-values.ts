import { steadyNow } from "../../state/when";
import { notifyIndicatorRecompute } from "../recompute";

const FAILURE_PAUSE_MS = 5 * 60_000;
const MOST_ENTRIES = 100;

interface Entry<T> {
  value: T | null;
  isLoading: boolean;
  /** After a failure, no load begins earlier. */
  pausedUntil: number;
}

/** Values that load behind a computation, which goes without them meanwhile. What came once is kept. */
export class BackgroundValues<T> {
  private readonly _entries = new Map<string, Entry<T>>();

  /** What is there by now, or null. Begins the load when one is due; its success has the indicators computed again. */
  get(key: string, load: () => Promise<T>): T | null {
    const entry = this._entries.get(key) ?? this._add(key, null);
    if (entry.value === null && !entry.isLoading && steadyNow() >= entry.pausedUntil) void this._load(entry, load);
    return entry.value;
  }

  /** Since it was asked for last, it has not come. */
  hasFailed(key: string): boolean {
    return (this._entries.get(key)?.pausedUntil ?? 0) > 0;
  }

  /** Spares the load of a value that is known from elsewhere. */
  set(key: string, value: T): void {
    this._add(key, value);
  }

  private _add(key: string, value: T | null): Entry<T> {
    const entry = { value, isLoading: false, pausedUntil: 0 };
    this._entries.set(key, entry);
    const [oldest] = this._entries.keys();
    if (this._entries.size > MOST_ENTRIES && oldest !== undefined) this._entries.delete(oldest);
    return entry;
  }

  private async _load(entry: Entry<T>, load: () => Promise<T>): Promise<void> {
    entry.isLoading = true;
    try {
      entry.value = await load();
      entry.pausedUntil = 0;
    } catch {
      entry.pausedUntil = steadyNow() + FAILURE_PAUSE_MS;
    }
    entry.isLoading = false;
    if (entry.value !== null) notifyIndicatorRecompute();
  }
}

import { createStore } from "../../state/storage/create-store";

export type PositionAction = "close" | "modify";

interface PositionLocks {
  running: ReadonlyMap<string, PositionAction>;
  /** The volume that a position had before a part of it was closed. */
  partClosed: ReadonlyMap<string, number | null>;
}

/**
 * The positions that a command is on its way for, by ticket key. One record for the whole page: another panel, or the
 * same one after its tab was hidden, must not send a second partial close into the first.
 */
export const PositionLocksStore = createStore<PositionLocks>(() => ({ running: new Map(), partClosed: new Map() }));

export function lockPosition(key: string, action: PositionAction | null): void {
  const running = new Map(PositionLocksStore.getState().running);
  if (action) running.set(key, action);
  else running.delete(key);
  PositionLocksStore.setState({ running });
}

/** By then every source has shown the new volume, or the old one is right again. */
const PART_SHOWN_MS = 15_000;

export function markPartClosed(key: string, volume: number | null): void {
  const parts = () => new Map(PositionLocksStore.getState().partClosed);
  PositionLocksStore.setState({ partClosed: parts().set(key, volume) });
  setTimeout(() => {
    const left = parts();
    // Meanwhile a further part may have been closed.
    if (left.get(key) === volume) left.delete(key);
    PositionLocksStore.setState({ partClosed: left });
  }, PART_SHOWN_MS);
}

/** The list still shows the volume from before a partial close: half of that may be all that is left. */
export const isVolumeOutdated = ({ partClosed }: PositionLocks, key: string, volume: number | null): boolean =>
  partClosed.has(key) && partClosed.get(key) === volume;

/** Held for the whole of an action, its symbol look-up included; it doesn't grey the buttons by itself. */
const busy = new Set<string>();

/** Runs the action unless one runs for this position already; answers whether it did. */
export async function whileFree(key: string, action: () => Promise<unknown>): Promise<boolean> {
  if (busy.has(key)) return false;
  busy.add(key);
  try {
    await action();
    return true;
  } finally {
    busy.delete(key);
  }
}

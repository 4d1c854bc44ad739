import { createStore } from "../state/create-store";

export type PositionAction = "close" | "modify";

/**
 * The positions that a command is on its way for, by ticket key. One record for the whole page: another panel, or the
 * same one after its tab was hidden, must not send a second partial close into the first.
 */
export const PositionLocksStore = createStore<{ running: ReadonlyMap<string, PositionAction> }>(() => ({
  running: new Map(),
}));

export function lockPosition(key: string, action: PositionAction | null): void {
  const running = new Map(PositionLocksStore.getState().running);
  if (action) running.set(key, action);
  else running.delete(key);
  PositionLocksStore.setState({ running });
}

/** Held for the whole of an action, its symbol look-up included; it doesn't grey the buttons by itself. */
const busy = new Set<string>();

/** Runs the action unless one runs for this position already. */
export async function whileFree(key: string, action: () => Promise<unknown>): Promise<void> {
  if (busy.has(key)) return;
  busy.add(key);
  try {
    await action();
  } finally {
    busy.delete(key);
  }
}

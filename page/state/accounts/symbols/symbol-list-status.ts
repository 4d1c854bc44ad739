/** Whether the symbol lists of the connections are complete, and whether any list is still loading. Not stored. */

const HOLD_MAX_MS = 20_000;

const listComplete = new Map<string, boolean>();
const pendingLoads = new Set<() => void>();
let timer: ReturnType<typeof setTimeout> | undefined;
const listeners = new Set<() => void>();

/** Call with false if the list is incomplete, because a missing symbol may then still be tradable. */
export function setSymbolListComplete(connectionId: string, complete: boolean): void {
  listComplete.set(connectionId, complete);
}

/** Returns undefined if nothing is known about the list. */
export function isSymbolListComplete(connectionId: string): boolean | undefined {
  return listComplete.get(connectionId);
}

/**
 * Marks a symbol list as loading until the returned function is called. All marks end by themselves if no load begins
 * or ends for 20 s, so that a hanging load doesn't block the trade panels.
 */
export function holdSymbolLoad(): () => void {
  const release = () => {
    if (pendingLoads.delete(release)) changed(pendingLoads.size === 0);
  };
  pendingLoads.add(release);
  changed(pendingLoads.size === 1);
  return release;
}

/**
 * Call when a load begins or ends. Restarts the timeout, because the lists are loaded one after the other, and each may
 * take that long.
 */
function changed(isNews: boolean): void {
  clearTimeout(timer);
  if (pendingLoads.size > 0) timer = setTimeout(giveUp, HOLD_MAX_MS);
  if (isNews) tell();
}

function giveUp(): void {
  pendingLoads.clear();
  tell();
}

export function anySymbolLoadPending(): boolean {
  return pendingLoads.size > 0;
}

/** Calls `listener` when the result of `anySymbolLoadPending` changes. Returns a function that stops this. */
export function subscribeSymbolLoads(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tell(): void {
  for (const listener of [...listeners]) listener();
}

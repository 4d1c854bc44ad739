/** What is known about the connections' symbol lists themselves, beside the names in them. In memory only. */

const HOLD_MAX_MS = 20_000;

const listComplete = new Map<string, boolean>();
const pendingLoads = new Map<string, number>();
const listeners = new Set<() => void>();

/** An incomplete list can't prove that a symbol is missing. */
export function setSymbolListComplete(connectionId: string, complete: boolean): void {
  listComplete.set(connectionId, complete);
}

/** Unset means that nothing is known. */
export function isSymbolListComplete(connectionId: string): boolean | undefined {
  return listComplete.get(connectionId);
}

/** Counts a running load until the answered function is called, or for 20 s. */
export function holdSymbolLoad(connectionId: string): () => void {
  const wasQuiet = pendingLoads.size === 0;
  pendingLoads.set(connectionId, (pendingLoads.get(connectionId) ?? 0) + 1);
  let held = true;
  const release = () => {
    if (!held) return;
    held = false;
    clearTimeout(timer);
    const count = (pendingLoads.get(connectionId) ?? 1) - 1;
    if (count > 0) pendingLoads.set(connectionId, count);
    else pendingLoads.delete(connectionId);
    if (pendingLoads.size === 0) tell();
  };
  const timer = setTimeout(release, HOLD_MAX_MS);
  if (wasQuiet) tell();
  return release;
}

export function anySymbolLoadPending(): boolean {
  return pendingLoads.size > 0;
}

/** Hears when the first load begins and when the last one has ended. */
export function subscribeSymbolLoads(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tell(): void {
  for (const listener of [...listeners]) listener();
}

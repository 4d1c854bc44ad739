/** What is known about the connections' symbol lists themselves, beside the names in them. In memory only. */

const HOLD_MAX_MS = 20_000;

const listComplete = new Map<string, boolean>();
const pendingLoads = new Set<() => void>();
let timer: ReturnType<typeof setTimeout> | undefined;
const listeners = new Set<() => void>();

/** An incomplete list can't prove that a symbol is missing. */
export function setSymbolListComplete(connectionId: string, complete: boolean): void {
  listComplete.set(connectionId, complete);
}

/** Unset means that nothing is known. */
export function isSymbolListComplete(connectionId: string): boolean | undefined {
  return listComplete.get(connectionId);
}

/** Counts a running load until the answered function is called, or until none has begun or ended for 20 s. */
export function holdSymbolLoad(): () => void {
  const release = () => {
    if (pendingLoads.delete(release)) changed(pendingLoads.size === 0);
  };
  pendingLoads.add(release);
  changed(pendingLoads.size === 1);
  return release;
}

/** Lists come one after the other: while they do, the last one isn't late. */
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

/** Hears when the first load begins and when the last one has ended. */
export function subscribeSymbolLoads(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tell(): void {
  for (const listener of [...listeners]) listener();
}

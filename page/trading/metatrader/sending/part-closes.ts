import { ticketKey } from "../../../state/accounts/mt-position";
import { COMMAND_SHOWN_MS } from "../../../state/accounts/mt-positions";
import { createStore } from "../../../state/storage/create-store";

/** By ticket key: the volume of a position before a part of it was closed. */
export const PartClosesStore = createStore<{ before: ReadonlyMap<string, number | null> }>(() => ({
  before: new Map(),
}));

export function markPartClosed({ connectionId, ticket }: PositionId, volume: number | null): void {
  const key = ticketKey(connectionId, ticket);
  const known = () => new Map(PartClosesStore.getState().before);
  PartClosesStore.setState({ before: known().set(key, volume) });
  setTimeout(() => {
    const left = known();
    // Keep the entry if another part was closed in the meantime.
    if (left.get(key) === volume) left.delete(key);
    PartClosesStore.setState({ before: left });
  }, COMMAND_SHOWN_MS);
}

/** Returns true if the list still shows the old volume after a partial close. Half of it could be the whole rest. */
export const isVolumeOutdated = (
  { before }: { before: ReadonlyMap<string, number | null> },
  key: string,
  volume: number | null,
): boolean => before.has(key) && before.get(key) === volume;

export interface PositionId {
  connectionId: string;
  ticket: string;
}

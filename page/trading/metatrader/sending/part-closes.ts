import { ticketKey } from "../../../state/accounts/mt-position";
import { COMMAND_SHOWN_MS } from "../../../state/accounts/mt-positions";
import { createStore } from "../../../state/storage/create-store";

/** By ticket key: the volume that a position had before a part of it was closed. */
export const PartClosesStore = createStore<{ before: ReadonlyMap<string, number | null> }>(() => ({
  before: new Map(),
}));

export function markPartClosed({ connectionId, ticket }: PositionId, volume: number | null): void {
  const key = ticketKey(connectionId, ticket);
  const known = () => new Map(PartClosesStore.getState().before);
  PartClosesStore.setState({ before: known().set(key, volume) });
  setTimeout(() => {
    const left = known();
    // Meanwhile a further part may have been closed.
    if (left.get(key) === volume) left.delete(key);
    PartClosesStore.setState({ before: left });
  }, COMMAND_SHOWN_MS);
}

/** The list still shows the volume from before a partial close: half of that may be all that is left. */
export const isVolumeOutdated = (
  { before }: { before: ReadonlyMap<string, number | null> },
  key: string,
  volume: number | null,
): boolean => before.has(key) && before.get(key) === volume;

export interface PositionId {
  connectionId: string;
  ticket: string;
}

import { ticketKey } from "../../../state/accounts/mt-position";
import { COMMAND_SHOWN_MS } from "../../../state/accounts/mt-positions";
import { createStore } from "../../../state/storage/create-store";

/** The volume that each position had before a part of it was closed. The keys come from `ticketKey`. */
export const PartClosesStore = createStore<{ before: ReadonlyMap<string, number | null> }>(() => ({
  before: new Map(),
}));

export function markPartClosed({ connectionId, ticket }: PositionId, volume: number | null): void {
  const key = ticketKey(connectionId, ticket);
  const known = () => new Map(PartClosesStore.getState().before);
  PartClosesStore.setState({ before: known().set(key, volume) });
  setTimeout(() => {
    const left = known();
    // Keep the stored volume if another part of the position was closed in the meantime.
    if (left.get(key) === volume) left.delete(key);
    PartClosesStore.setState({ before: left });
  }, COMMAND_SHOWN_MS);
}

/**
 * Returns true if the account's list of positions still shows the volume from before a partial close. Then don't close
 * another part, because half of the old volume could be all that is left.
 */
export const isVolumeOutdated = (
  { before }: { before: ReadonlyMap<string, number | null> },
  key: string,
  volume: number | null,
): boolean => before.has(key) && before.get(key) === volume;

export interface PositionId {
  connectionId: string;
  ticket: string;
}

import { createPersistedStore, repairEntries } from "../storage/create-store";

interface BrokerNamesState {
  /** The user's own names for connections, by connection id. They aren't copied to the user's other computers. */
  names: Record<string, string>;
  /** An empty name deletes the entry. */
  setName(connectionId: string, text: string): void;
  clearName(connectionId: string): void;
}

export const BrokerNamesStore = createPersistedStore<BrokerNamesState>(
  {
    key: "brantel-broker-names-v1",
    merge: (stored, initial) => ({
      ...initial,
      names: repairEntries(stored, "names", (name) => (typeof name === "string" ? name : undefined)),
    }),
  },
  (set) => ({
    names: {},
    setName: (connectionId, text) =>
      set((state) => {
        const name = text.trim();
        if (!name) return withoutName(state, connectionId);
        return state.names[connectionId] === name ? state : { names: { ...state.names, [connectionId]: name } };
      }),
    clearName: (connectionId) => set((state) => withoutName(state, connectionId)),
  }),
);

export const useBrokerNames = () => BrokerNamesStore((state) => state.names);

export function connectionDisplayName(
  names: Record<string, string>,
  connectionId: string | null | undefined,
  fallback: string,
): string {
  return (connectionId && Object.hasOwn(names, connectionId) && names[connectionId]) || fallback;
}

function withoutName(
  state: BrokerNamesState,
  connectionId: string,
): BrokerNamesState | Pick<BrokerNamesState, "names"> {
  if (!Object.hasOwn(state.names, connectionId)) return state;
  const { [connectionId]: _, ...names } = state.names;
  return { names };
}

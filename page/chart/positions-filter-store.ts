import { isRecord } from "../../src/page-api/is-record";
import { createPersistedStore, repairEntries } from "../state/storage/create-store";
import type { LinkGroup } from "../state/types";

/** The connections whose positions are hidden: connection id -> true. */
export type HiddenConnections = Readonly<Record<string, boolean>>;

interface ChartPositionsFilter {
  /**
   * The connections whose positions are hidden on charts without a link group. This also applies to a link group until
   * `jeGruppe` has an entry for the group.
   */
  versteckt: HiddenConnections;
  jeGruppe: Partial<Record<string, HiddenConnections>>;
}

/** The user's choice of accounts whose positions are shown on the charts. */
interface ChartPositionsFilterState extends ChartPositionsFilter {
  setSichtbarGruppe(group: LinkGroup, connectionId: string, visible: boolean): void;
  alleSichtbarGruppe(group: LinkGroup): void;
}

export const ChartPositionsFilterStore = createPersistedStore<ChartPositionsFilterState>(
  {
    key: "brantel-terminal-chart-positions-filter-v1",
    merge: (stored, initial) => ({
      ...initial,
      versteckt: repairEntries(stored, "versteckt", onlyTrue),
      jeGruppe: repairEntries(stored, "jeGruppe", (own) =>
        isRecord(own) ? repairEntries({ own }, "own", onlyTrue) : undefined,
      ),
    }),
  },
  (set) => ({
    versteckt: {},
    jeGruppe: {},
    setSichtbarGruppe: (group, connectionId, visible) =>
      set((state) => {
        const hidden = hiddenConnectionsForGroup(state, group);
        if (isConnectionVisible(hidden, connectionId) === visible) return state;
        const { [connectionId]: _, ...others } = hidden;
        return withHidden(state, group, visible ? others : { ...others, [connectionId]: true });
      }),
    alleSichtbarGruppe: (group) =>
      set((state) =>
        Object.keys(hiddenConnectionsForGroup(state, group)).length === 0 ? state : withHidden(state, group, {}),
      ),
  }),
);

export function hiddenConnectionsForGroup(filter: ChartPositionsFilter, group?: LinkGroup | null): HiddenConnections {
  return (group && group !== "none" && filter.jeGruppe[group]) || filter.versteckt;
}

export function isConnectionVisible(hidden: HiddenConnections, connectionId: string | null | undefined): boolean {
  return !connectionId || hidden[connectionId] !== true;
}

/** Removes the items of hidden connections. Returns the same array if nothing is hidden. */
export function filterVisibleConnections<T>(
  items: readonly T[],
  hidden: HiddenConnections,
  idOf: (item: T) => string | null | undefined,
): readonly T[] {
  const visible = items.filter((item) => isConnectionVisible(hidden, idOf(item)));
  return visible.length === items.length ? items : visible;
}

export const countHiddenConnections = (hidden: HiddenConnections, connectionIds: readonly string[]): number =>
  connectionIds.filter((id) => !isConnectionVisible(hidden, id)).length;

function withHidden(
  { jeGruppe }: ChartPositionsFilter,
  group: LinkGroup,
  hidden: HiddenConnections,
): Partial<ChartPositionsFilter> {
  return group === "none" ? { versteckt: hidden } : { jeGruppe: { ...jeGruppe, [group]: hidden } };
}

function onlyTrue(value: unknown): true | undefined {
  return value === true ? true : undefined;
}

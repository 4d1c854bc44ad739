import type { SerializedDockview } from "dockview-react";
import { ROLES, type Role } from "../panel-props";

export interface Size {
  width: number;
  height: number;
}

export type Grid = SerializedDockview["grid"];
export type Node = Grid["root"];
export type Group = Exclude<Node["data"], readonly unknown[]>;
export interface Needs {
  least: Size;
  /**
   * The group gets free space before all others until it has this height, in px. 0 means that it is never preferred.
   */
  comfort: number;
  role: Role;
}
export type NeedsOf = (group: Group) => Needs;
export type Axis = keyof Size;

export const across = (axis: Axis): Axis => (axis === "width" ? "height" : "width");
/** Returns the direction in which the outermost groups follow each other: "width" for columns, "height" for rows. */
export const axisOf = ({ orientation }: Grid): Axis => (orientation === "HORIZONTAL" ? "width" : "height");

/**
 * Adapts a layout to another size. Side columns and rows keep their size in pixels, and charts take the difference. All
 * groups keep at least their minimum size, if there is enough space for all of them.
 */
export function fitGrid(grid: Grid, { width, height }: Size, needsOf: NeedsOf): Grid {
  const axis = axisOf(grid);
  const room = { width, height };
  return { ...grid, ...room, root: { ...fitNode(grid.root, axis, room, needsOf), size: room[across(axis)] } };
}

/**
 * Adapts a layout with a full-width row at the bottom. If the dock isn't high enough for the order ticket and this row,
 * the row becomes only as wide as the chart, so that the ticket gets the whole height. Otherwise returns the same grid.
 */
export function withRowBelowChart(grid: Grid, { width, height }: Size, needsOf: NeedsOf): Grid {
  const bare = withoutWrapping(grid);
  const { data } = bare.root;
  if (axisOf(bare) !== "height" || !Array.isArray(data) || data.length !== 2) return grid;
  const [columns, row] = data as [Node, Node];
  if (!Array.isArray(columns.data) || Array.isArray(row.data) || needsOf(row.data).role !== "keeps") return grid;
  const needed = data.map((child) => needsAlong("height", child, "width", needsOf).least);
  if (sum(needed) <= height) return grid;
  const chart = columns.data.find(({ data: group }) => !Array.isArray(group) && needsOf(group).role === "gives");
  if (!chart || !groupsIn(columns).some((group) => needsOf(group).role === "last")) return grid;
  const below: Node = { type: "branch", size: chart.size ?? 0, data: [{ ...chart, size: columns.size ?? 0 }, row] };
  const root = { ...columns, size: height, data: columns.data.map((column) => (column === chart ? below : column)) };
  return { ...grid, orientation: "HORIZONTAL" as Grid["orientation"], width, height, root };
}

/**
 * Removes the outermost level if it has only one child. The dock library always begins with columns, so it puts a
 * layout of rows into a single column.
 */
function withoutWrapping(grid: Grid): Grid {
  const [root, other] = Array.isArray(grid.root.data) ? grid.root.data : [];
  if (!root || other || !Array.isArray(root.data)) return grid;
  return { ...grid, orientation: (axisOf(grid) === "width" ? "VERTICAL" : "HORIZONTAL") as Grid["orientation"], root };
}

/** Reverses `withRowBelowChart`: the row extends across the whole dock again. */
function withRowAcross(grid: Grid, rowId: string): Grid {
  const { data } = grid.root;
  if (axisOf(grid) !== "width" || !Array.isArray(data) || data.length < 2) return grid;
  const column = data.find(
    (node) => Array.isArray(node.data) && node.data.length === 2 && idOf(node.data[1]) === rowId,
  );
  if (!column) return grid;
  const [chart, row] = column.data as [Node, Node];
  if (Array.isArray(chart.data)) return grid;
  const columns = data.map((node) => (node === column ? { ...chart, size: column.size ?? 0 } : node));
  const root: Node = {
    type: "branch",
    size: grid.width,
    data: [{ type: "branch", size: chart.size ?? 0, data: columns }, row],
  };
  return { ...grid, orientation: "VERTICAL" as Grid["orientation"], root };
}

const idOf = (node: Node | undefined) => (node && !Array.isArray(node.data) ? node.data.id : undefined);

/**
 * Call after the user has changed the dock. Returns the user's new arrangement, without its adaptation to the size of
 * the window. `arranged` is the user's arrangement before the change. `fitted` is `arranged` as the dock showed it,
 * adapted to the window. `changed` is what the dock shows after the change. If the user has only changed tabs, returns
 * `arranged` with the new tabs. Otherwise returns `changed`.
 *
 * Exception: in a low window, `withRowBelowChart` may have shortened the bottom row to the width of the chart. If
 * possible, the returned arrangement has this row in full width again.
 */
export function withChanges(arranged: Grid, fitted: Grid, changed: Grid, size: Size, needsOf: NeedsOf): Grid {
  if (isSameArrangement(fitted, changed)) return withTabsOf(arranged, changed);
  const { data } = withoutWrapping(arranged).root;
  const rowId = orderOf(arranged) !== orderOf(fitted) && Array.isArray(data) ? idOf(data.at(-1)) : undefined;
  const userGrid = rowId === undefined ? changed : withRowAcross(changed, rowId);
  // The dock adapts the returned grid to the window before showing it. If this would change the order of the panels,
  // return `changed`, so that no panel jumps right after the user's change.
  return orderOf(withRowBelowChart(userGrid, size, needsOf)) === orderOf(changed) ? userGrid : changed;
}

/** Returns true if the groups have the same order and sizes. Their tabs may differ. */
export const isSameArrangement = (one: Grid, other: Grid): boolean =>
  orderOf(one) === orderOf(other) && hasSameSizes(one, other);

function withTabsOf(grid: Grid, { root }: Grid): Grid {
  return withGroups(grid, new Map(groupsIn(root).map((group) => [group.id, group])));
}

/** Replaces groups by others. The keys of `groups` are the ids of the old groups. */
export function withGroups(grid: Grid, groups: ReadonlyMap<string, Group | undefined>): Grid {
  const visit = (node: Node): Node =>
    Array.isArray(node.data)
      ? { ...node, data: node.data.map(visit) }
      : { ...node, data: groups.get(node.data.id) ?? node.data };
  return { ...grid, root: visit(grid.root) };
}

function hasSameSizes(one: Grid, other: Grid): boolean {
  const sizes = groupSizes(other);
  return [...groupSizes(one)].every(([id, { width, height }]) => {
    const size = sizes.get(id);
    return size?.width === width && size.height === height;
  });
}

/**
 * Returns a string that describes which groups are beside and below each other. Compare two of these strings to find
 * out whether the order is the same.
 */
export function orderOf({ root, orientation }: Grid, nameOf = ({ id }: Group): unknown => id): string {
  const visit = ({ data }: Node): unknown => (Array.isArray(data) ? data.map(visit) : nameOf(data));
  return JSON.stringify([orientation, visit(root)]);
}

export const groupsIn = ({ data }: Node): Group[] => (Array.isArray(data) ? data.flatMap(groupsIn) : [data]);

export function groupSizes(grid: Grid): ReadonlyMap<string, Size> {
  const sizes = new Map<string, Size>();
  const visit = ({ data }: Node, axis: Axis, room: Size) => {
    if (!Array.isArray(data)) sizes.set(data.id, room);
    else for (const child of data) visit(child, across(axis), { ...room, [axis]: child.size ?? 0 });
  };
  visit(grid.root, axisOf(grid), { width: grid.width, height: grid.height });
  return sizes;
}

function fitNode(node: Node, axis: Axis, room: Size, needsOf: NeedsOf): Node {
  const { data } = node;
  if (!Array.isArray(data)) return node;
  const shares = data.map((child) => ({ size: child.size ?? 0, ...needsAlong(axis, child, across(axis), needsOf) }));
  const sizes = shareRoom(shares, room[axis]);
  const children = data.map((child, index) => {
    const size = sizes[index] ?? 0;
    return { ...fitNode(child, across(axis), { ...room, [axis]: size }, needsOf), size };
  });
  return { ...node, data: children };
}

/**
 * Returns the space that a node needs along the axis `wanted`. `childAxis` is the axis along which the node's children
 * follow each other.
 */
function needsAlong(wanted: Axis, { data }: Node, childAxis: Axis, needsOf: NeedsOf): Omit<Share, "size"> {
  if (!Array.isArray(data)) {
    const { least, comfort, role } = needsOf(data);
    return {
      least: least[wanted],
      bare: least[wanted] * BARE[role],
      comfort: wanted === "height" ? comfort : 0,
      role,
    };
  }
  const needs = data.map((child) => needsAlong(wanted, child, across(childAxis), needsOf));
  const together = (sizes: readonly number[]) => (childAxis === wanted ? sum(sizes) : Math.max(0, ...sizes));
  return {
    least: together(needs.map(({ least }) => least)),
    bare: together(needs.map(({ bare }) => bare)),
    comfort: 0,
    role: strongestRole(needs.map(({ role }) => role)),
  };
}

/**
 * Returns the common role of panels that are resized together, such as the tabs of a group: "gives" if there is a
 * chart, else "last" if there is an order ticket, else "keeps". `ROLES` explains the roles.
 */
export const strongestRole = (roles: readonly Role[]): Role =>
  roles.includes("gives") ? "gives" : roles.includes("last") ? "last" : "keeps";

export interface Share {
  size: number;
  least: number;
  /** The size to which the panel can shrink if there isn't enough space for all minimum sizes (`least`). */
  bare: number;
  /**
   * The preferred size in px. Until `size` has reached this value, the panel gets free space before all others. 0 if
   * the panel has no preferred size.
   */
  comfort: number;
  role: Role;
}

/**
 * How far a panel shrinks in a window that is too small for all minimum sizes, as a share of the panel's minimum size.
 * Order tickets (role "last") keep their whole minimum size, while lists (role "keeps") shrink until little more than
 * their tab bar is visible. The names of the roles say only which panels change their size first (see `ROLES`).
 */
const BARE: Record<Role, number> = { gives: 0.4, keeps: 0.2, last: 1 };

/**
 * Returns sizes that add up to `room`. If there isn't enough room, all sizes shrink to their `least` value first, then
 * to their `bare` value, and then further.
 */
export function shareRoom(shares: readonly Share[], room: number): number[] {
  const sizes = shares.map(({ size, least }) => Math.round(Math.max(size, least)));
  for (const floor of [({ least }: Share) => least, ({ bare }: Share) => bare, () => 0])
    for (const role of ROLES) {
      const slack = shares.map((share, index) =>
        share.role === role ? Math.max(0, (sizes[index] ?? 0) - Math.round(floor(share))) : 0,
      );
      spread(sizes, slack, -Math.min(sum(slack), Math.max(0, sum(sizes) - room)));
    }
  const missing = shares.map(({ comfort }, index) => Math.max(0, comfort - (sizes[index] ?? 0)));
  spread(sizes, missing, Math.min(sum(missing), Math.max(0, room - sum(sizes))));
  const growing = ROLES.find((role) => shares.some((share) => share.role === role));
  const weights = shares.map(({ role }, index) => (role === growing ? (sizes[index] ?? 0) : 0));
  spread(sizes, weights, room - sum(sizes));
  return sizes;
}

/**
 * Adds `difference` to the sizes, divided in proportion to `weights`. The rounded parts add up exactly to `difference`.
 */
function spread(sizes: number[], weights: readonly number[], difference: number): void {
  let left = difference;
  let weight = sum(weights);
  for (const [index, own] of weights.entries()) {
    if (own === 0) continue;
    const share = Math.round((left * own) / weight);
    sizes[index] = (sizes[index] ?? 0) + share;
    left -= share;
    weight -= own;
  }
}

export const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

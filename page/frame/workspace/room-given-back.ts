import { type Axis, across, axisOf, type Grid, groupSizes, type NeedsOf, type Node, type Size, sum } from "./dock-room";

/**
 * Corrects the sizes after a group was removed. The dock library divides the free space among all groups. This function
 * gives the space to the nearest chart instead, and all other groups keep their size. After any other change, it
 * returns `changed`.
 */
export function withRoomGivenBack(before: Grid, changed: Grid, needsOf: NeedsOf): Grid {
  const [all, left] = [groupSizes(before), groupSizes(changed)];
  const gone = [...all.keys()].filter((id) => !left.has(id));
  const isOnlyLess = gone.length > 0 && left.size > 0 && all.size === left.size + gone.length;
  if (!isOnlyLess) return changed;
  const root = withoutGroups(before.root, axisOf(before), new Set(gone), needsOf);
  return root ? withSizes(changed, groupSizes({ ...before, root })) : changed;
}

function withoutGroups(node: Node, axis: Axis, gone: ReadonlySet<string>, needsOf: NeedsOf): Node | null {
  if (!Array.isArray(node.data)) return gone.has(node.data.id) ? null : node;
  const children = node.data.map((child) => withoutGroups(child, across(axis), gone, needsOf));
  let shares = children.filter((child) => child !== null);
  if (shares.length === 0) return null;
  let place = 0;
  for (const [index, child] of children.entries()) {
    if (child) place++;
    else shares = withMore(shares, axis, place - 0.5, node.data[index]?.size ?? 0, needsOf);
  }
  return { ...node, data: shares };
}

/**
 * Gives the space of a removed group to the nearest chart, or to the nearest node if there is no chart. `place` is
 * where the group was: 0.5, for example, means between `nodes[0]` and `nodes[1]`.
 */
function withMore(nodes: readonly Node[], axis: Axis, place: number, more: number, needsOf: NeedsOf): Node[] {
  const distance = (node: Node) => Math.abs(nodes.indexOf(node) - place);
  const byDistance = [...nodes].sort((one, other) => distance(one) - distance(other));
  const nearest = byDistance.find((node) => hasChart(node, needsOf)) ?? byDistance[0];
  return nodes.map((node, index) => {
    if (node !== nearest) return node;
    const inner = (child: Node): Node =>
      Array.isArray(child.data)
        ? { ...child, data: withMore(child.data, axis, index < place ? child.data.length : -1, more, needsOf) }
        : child;
    // If a column gets wider, every row in it gets wider. But if such a row contains several panels beside each other,
    // only one of these panels gets wider. The same applies to heights if a row that contains columns gets higher.
    const data = Array.isArray(node.data) ? node.data.map(inner) : node.data;
    return { ...node, data, size: (node.size ?? 0) + more } as Node;
  });
}

const hasChart = ({ data }: Node, needsOf: NeedsOf): boolean =>
  Array.isArray(data) ? data.some((child) => hasChart(child, needsOf)) : needsOf(data).role === "gives";

function withSizes(grid: Grid, sizes: ReadonlyMap<string, Size>): Grid {
  const extent = ({ data }: Node, wanted: Axis, own: Axis): number => {
    if (!Array.isArray(data)) return sizes.get(data.id)?.[wanted] ?? 0;
    const extents = data.map((child) => extent(child, wanted, across(own)));
    return own === wanted ? sum(extents) : Math.max(...extents);
  };
  const visit = (node: Node, own: Axis): Node => ({
    ...node,
    size: extent(node, across(own), own),
    ...(Array.isArray(node.data) ? { data: node.data.map((child) => visit(child, across(own))) } : {}),
  });
  return { ...grid, root: visit(grid.root, axisOf(grid)) };
}

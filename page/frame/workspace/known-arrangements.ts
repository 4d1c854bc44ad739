import type { SerializedDockview } from "dockview-react";
import { type Grid, groupsIn, isSameArrangement, orderOf, withGroups } from "./dock-room";

/**
 * Stores the sizes of earlier layouts. When the user opens a panel and closes it again, or closes and opens it, the
 * other panels get their old sizes back. The dock itself doesn't know which panels have given up space. When the user
 * changes sizes by hand, all stored layouts are deleted.
 */
export class KnownArrangements {
  private readonly _known = new Map<string, { shown: Grid; arranged: Grid }>();

  note(shown: SerializedDockview, arranged: Grid): void {
    this._known.set(shapeOf(shown), { shown: shown.grid, arranged });
  }

  /**
   * Returns the stored layout in which the same kinds of panels were at the same places as `now`. Returns undefined if
   * there is none, or if the panels haven't changed their places since `before`.
   */
  recall(before: SerializedDockview, now: SerializedDockview): Grid | undefined {
    const shape = shapeOf(now);
    if (shape === shapeOf(before)) {
      // If the user has changed sizes by hand, delete the stored layouts, because they would bring back the old sizes.
      if (!isSameArrangement(before.grid, now.grid)) this.clear();
      return undefined;
    }
    const known = this._known.get(shape);
    if (!known) return undefined;
    const groups = groupsIn(now.grid.root);
    return withGroups(known.arranged, new Map(groupsIn(known.shown.root).map(({ id }, at) => [id, groups[at]])));
  }

  clear(): void {
    this._known.clear();
  }
}

const shapeOf = ({ grid, panels }: SerializedDockview): string =>
  orderOf(grid, ({ views }) => views.map((id) => panels[id]?.contentComponent).sort());

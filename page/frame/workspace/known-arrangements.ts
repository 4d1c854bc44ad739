import type { SerializedDockview } from "dockview-react";
import { type Grid, groupsIn, isSameArrangement, orderOf, withGroups } from "./dock-room";

/**
 * Who opens a panel and closes it, or the other way round, finds all others at the sizes that they had. The room may
 * have come from several of them, and nothing in the dock tells from which. What he moves by hand begins anew.
 */
export class KnownArrangements {
  private readonly _known = new Map<string, { shown: Grid; arranged: Grid }>();

  note(shown: SerializedDockview, arranged: Grid): void {
    this._known.set(shapeOf(shown), { shown: shown.grid, arranged });
  }

  /** What was arranged when the same kinds of panels last stood where they stand now again. */
  recall(before: SerializedDockview, now: SerializedDockview): Grid | undefined {
    const shape = shapeOf(now);
    if (shape === shapeOf(before)) {
      // Sizes given by hand hold from now on, whatever opens or closes.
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

import type { DockviewApi, DockviewGroupPanel, SerializedDockview } from "dockview-react";
import { forgetPanel } from "../../state/trade-route/forget-panel";
import {
  fitGrid,
  type Grid,
  type Group,
  groupSizes,
  type Needs,
  orderOf,
  type Size,
  strongestRole,
  withChanges,
  withRowBelowChart,
} from "./dock-room";
import { floatWindowSize } from "./float-layout";
import { KnownArrangements } from "./known-arrangements";
import { panelNeeds, textScale } from "./panel-needs";
import { withRoomGivenBack } from "./room-given-back";

/**
 * Adapts a stored layout to the current size of the dock. The layout may come from another screen, or from a version
 * without minimum sizes.
 */
export function fittedModel(model: SerializedDockview, size: Size): SerializedDockview {
  return size.width === 0 || size.height === 0 ? model : { ...model, grid: gridFor(model.grid, size, needsIn(model)) };
}

const gridFor = (grid: Grid, size: Size, needsOf: ReturnType<typeof needsIn>) =>
  fitGrid(withRowBelowChart(grid, size, needsOf), size, needsOf);

export interface DockFit {
  /** Returns the layout as the user has arranged it, without the changes that the current window size requires. */
  read(): SerializedDockview;
  /** Call after the dock was filled with a layout. `grid` is this layout. */
  arrangedAs(grid: Grid): void;
  end(): void;
}

/**
 * Adapts the dock when the size of the window changes. All groups keep their minimum sizes, and side columns keep their
 * width.
 */
export function keepDockFitting(api: DockviewApi, place: HTMLElement): DockFit {
  noteFrontTabs(api);
  // `arranged` is the layout as the user has arranged it. `shown` is the same layout, adapted to the size of the
  // window. When a small window becomes large again, the dock shows `arranged` again.
  let shown = api.toJSON();
  let arranged = shown.grid;
  const known = new KnownArrangements();
  const fit = () => {
    if (place.clientWidth === 0 || place.clientHeight === 0) return;
    api.layout(place.clientWidth, place.clientHeight);
    const model = api.toJSON();
    const needsOf = needsIn(model);
    const grid = gridFor(arranged, api, needsOf);
    if (orderOf(grid) !== orderOf(model.grid)) {
      api.fromJSON({ ...model, grid }, { reuseExistingPanels: true });
      noteFrontTabs(api);
    }
    applySizes(api, groupSizes(grid), needsOf);
    holdFloats(api, needsOf);
    shown = api.toJSON();
    known.note(shown, arranged);
  };
  const followUser = () => {
    const model = api.toJSON();
    for (const id of Object.keys(shown.panels)) if (!Object.hasOwn(model.panels, id)) forgetPanel(id);
    // Ignore the changes that `fit` has made, because the dock library reports them too.
    if (JSON.stringify(model.grid) === JSON.stringify(shown.grid)) return;
    const needsOf = needsIn(model);
    arranged =
      known.recall(shown, model) ??
      withChanges(arranged, shown.grid, withRoomGivenBack(shown.grid, model.grid, needsOf), api, needsOf);
    fit();
  };
  const changes = api.onDidLayoutChange(followUser);
  const moves = api.onDidMovePanel(({ panel: { group, api: panel } }) => {
    known.clear();
    // The dock library opens all floating groups at the same small size, so enlarge the group for its panel.
    if (group.panels.length === 1) enlargeFloat(group, floatWindowSize(panel.component));
    holdFloats(api, needsIn(api.toJSON()));
  });
  const observer = new ResizeObserver(fit);
  observer.observe(place);
  return {
    read: () => {
      // The dock library reports changes with a delay, so include the user's newest change first.
      followUser();
      return { ...api.toJSON(), grid: arranged };
    },
    arrangedAs: (grid) => {
      noteFrontTabs(api);
      arranged = grid;
      shown = api.toJSON();
      known.clear();
      fit();
    },
    end: () => {
      observer.disconnect();
      changes.dispose();
      moves.dispose();
    },
  };
}

/**
 * Makes the dock library remember the front tab of each group as the last active one. Otherwise, when the user closes a
 * tab, the library would show the panel that was added last. To do this, activates another tab of the group and then
 * the front tab again.
 */
function noteFrontTabs({ groups }: DockviewApi): void {
  for (const { model, panels, activePanel: front } of groups) {
    const other = panels.find((panel) => panel !== front);
    if (!front || !other) continue;
    for (const panel of [other, front]) model.openPanel(panel, { skipSetGroupActive: true });
  }
}

/** Enlarges floating groups to the minimum size of their panels, because a smaller order ticket can't be used. */
function holdFloats(api: DockviewApi, needsOf: ReturnType<typeof needsIn>): void {
  for (const group of api.groups) enlargeFloat(group, needsOf({ views: group.panels.map(({ id }) => id) }).least);
}

function enlargeFloat({ api, element }: DockviewGroupPanel, wanted: Size): void {
  // Measure the element, because the dock library updates its own sizes with a delay.
  const room = element.closest<HTMLElement>(".dv-resize-container .dv-grid-view");
  if (api.location.type !== "floating" || room?.querySelectorAll(".dv-groupview").length !== 1) return;
  const { offsetWidth: width, offsetHeight: height } = room;
  if (width < wanted.width || height < wanted.height)
    api.setSize({ width: Math.max(width, wanted.width), height: Math.max(height, wanted.height) });
}

function applySizes(api: DockviewApi, sizes: ReadonlyMap<string, Size>, needsOf: ReturnType<typeof needsIn>): void {
  const groups = api.groups.flatMap((group) => {
    const size = sizes.get(group.id);
    return size ? [{ group, size }] : [];
  });
  for (const { group, size } of groups) {
    const { least } = needsOf({ views: group.panels.map(({ id }) => id) });
    const [minimumWidth, minimumHeight] = [Math.min(least.width, size.width), Math.min(least.height, size.height)];
    if (group.minimumWidth !== minimumWidth || group.minimumHeight !== minimumHeight)
      group.api.setConstraints({ minimumWidth, minimumHeight });
  }
  // Resizing a group can change the size of groups that were resized before it. So resize all groups a second time.
  for (let round = 0; round < 2; round++)
    for (const { group, size } of groups)
      if (group.width !== size.width || group.height !== size.height) group.api.setSize(size);
}

/**
 * Returns a function that returns what the dock must know to resize a tab group: its minimum size, its preferred
 * height, and its role, which decides how early it is resized (see `ROLES`). The sizes are the largest of all its tabs,
 * so that nothing moves when the user switches between tabs.
 */
function needsIn({ panels }: SerializedDockview): (group: Pick<Group, "views">) => Needs {
  const tabBar = Math.round(TAB_BAR_HEIGHT * textScale());
  return ({ views }) => {
    const needs = views.map((id) => panelNeeds(panels[id]?.contentComponent ?? ""));
    return {
      least: {
        width: Math.max(0, ...needs.map(({ least }) => least.width)),
        height: Math.max(0, ...needs.map(({ least }) => least.height)) + tabBar,
      },
      comfort: Math.max(0, ...needs.map(({ comfort }) => comfort)),
      role: strongestRole(needs.map(({ role }) => role)),
    };
  };
}

/** The height of the tab bar in px, at the normal text size. The styles of the dock use the same height. */
export const TAB_BAR_HEIGHT = 24;

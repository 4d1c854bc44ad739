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

/** A stored layout as it looks in the dock of now: it may come from another screen, or from before least sizes. */
export function fittedModel(model: SerializedDockview, size: Size): SerializedDockview {
  return size.width === 0 || size.height === 0 ? model : { ...model, grid: gridFor(model.grid, size, needsIn(model)) };
}

const gridFor = (grid: Grid, size: Size, needsOf: ReturnType<typeof needsIn>) =>
  fitGrid(withRowBelowChart(grid, size, needsOf), size, needsOf);

export interface DockFit {
  /** As the user arranged it, whatever the window of now makes of that. */
  read(): SerializedDockview;
  /** The dock was filled from this one. */
  arrangedAs(grid: Grid): void;
  end(): void;
}

/** Holds all groups to their least sizes, and side columns to their pixels when the window changes. */
export function keepDockFitting(api: DockviewApi, place: HTMLElement): DockFit {
  noteFrontTabs(api);
  // A window made small and large again brings it back.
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
    // The kit also tells of what was done here.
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
    // The kit opens all floating groups at one small size.
    if (group.panels.length === 1) enlargeFloat(group, floatWindowSize(panel.component));
    holdFloats(api, needsIn(api.toJSON()));
  });
  const observer = new ResizeObserver(fit);
  observer.observe(place);
  return {
    read: () => {
      // The kit tells of a change a moment later.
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
 * When a tab closes, the kit goes back to the one that was in front before. It takes that for the one which was added last,
 * though it never stood there.
 */
function noteFrontTabs({ groups }: DockviewApi): void {
  for (const { model, panels, activePanel: front } of groups) {
    const other = panels.find((panel) => panel !== front);
    if (!front || !other) continue;
    for (const panel of [other, front]) model.openPanel(panel, { skipSetGroupActive: true });
  }
}

/** An order ticket can't trade in less than it needs, also when the text has grown since. */
function holdFloats(api: DockviewApi, needsOf: ReturnType<typeof needsIn>): void {
  for (const group of api.groups) enlargeFloat(group, needsOf({ views: group.panels.map(({ id }) => id) }).least);
}

function enlargeFloat({ api, element }: DockviewGroupPanel, wanted: Size): void {
  // The kit itself learns its size a moment later.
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
  // Each takes its room from those after it, so a second round may be needed for the first ones.
  for (let round = 0; round < 2; round++)
    for (const { group, size } of groups)
      if (group.width !== size.width || group.height !== size.height) group.api.setSize(size);
}

/** A group needs what its most demanding tab needs, so that nothing moves when another one comes to the front. */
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

/** As the dock's styles have it at the normal text size. */
export const TAB_BAR_HEIGHT = 24;

import type { DockviewApi, IDockviewPanel, SerializedDockview } from "dockview-react";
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
  // A window made small and large again brings it back.
  let arranged = api.toJSON().grid;
  let fitted = arranged;
  const fit = () => {
    if (place.clientWidth === 0 || place.clientHeight === 0) return;
    api.layout(place.clientWidth, place.clientHeight);
    const model = api.toJSON();
    const needsOf = needsIn(model);
    const grid = gridFor(arranged, api, needsOf);
    if (orderOf(grid) !== orderOf(model.grid)) api.fromJSON({ ...model, grid }, { reuseExistingPanels: true });
    applySizes(api, groupSizes(grid), needsOf);
    fitted = api.toJSON().grid;
  };
  const followUser = () => {
    const model = api.toJSON();
    // The kit also tells of what was done here.
    if (JSON.stringify(model.grid) === JSON.stringify(fitted)) return;
    const needsOf = needsIn(model);
    arranged = withChanges(arranged, fitted, withRoomGivenBack(fitted, model.grid, needsOf), api, needsOf);
    fit();
  };
  const changes = api.onDidLayoutChange(followUser);
  const floats = api.onDidMovePanel(({ panel }) => enlargeFloat(api, panel));
  const observer = new ResizeObserver(fit);
  observer.observe(place);
  return {
    read: () => {
      // The kit tells of a change a moment later.
      followUser();
      return { ...api.toJSON(), grid: arranged };
    },
    arrangedAs: (grid) => {
      arranged = grid;
      fit();
    },
    end: () => {
      observer.disconnect();
      changes.dispose();
      floats.dispose();
    },
  };
}

/** The kit opens all floating groups at one size, at which an order ticket can't show what it must. */
function enlargeFloat(api: DockviewApi, { group, api: { component } }: IDockviewPanel): void {
  const place = group.element.closest<HTMLElement>(".dv-resize-container");
  if (group.api.location.type !== "floating" || !place) return;
  const { least } = panelNeeds(component);
  // Above the tabs there is a bar to move it by.
  const frame = Math.round(TAB_BAR_HEIGHT * textScale()) + place.offsetHeight - group.element.offsetHeight;
  const wanted = { width: least.width, height: least.height + frame };
  if (place.offsetWidth >= wanted.width && place.offsetHeight >= wanted.height) return;
  api.addFloatingGroup(group, {
    x: place.offsetLeft,
    y: place.offsetTop,
    width: Math.max(wanted.width, place.offsetWidth),
    height: Math.max(wanted.height, place.offsetHeight),
  });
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

import type { DockviewApi, SerializedDockview } from "dockview-react";
import { fitGrid, type Group, groupSizes, type Role, type Size, strongestRole, withRowBelowChart } from "./dock-room";
import { panelNeeds, textScale } from "./panel-needs";

/** A stored layout as it looks in the dock of now: it may come from another screen, or from before least sizes. */
export function fittedModel(model: SerializedDockview, { width, height }: Size): SerializedDockview {
  if (width === 0 || height === 0) return model;
  return { ...model, grid: fitGrid(model.grid, { width, height }, needsIn(model)) };
}

/** Holds all groups to their least sizes, and side columns to their pixels when the window changes. Answers its end. */
export function keepDockFitting(api: DockviewApi, place: HTMLElement): () => void {
  // As the user arranged it: a window made small and large again brings it back.
  let arranged = api.toJSON().grid;
  let fitted = "";
  const fit = () => {
    if (place.clientWidth === 0 || place.clientHeight === 0) return;
    api.layout(place.clientWidth, place.clientHeight);
    const model = api.toJSON();
    const needsOf = needsIn(model);
    const grid = fitGrid(withRowBelowChart(arranged, api, needsOf), api, needsOf);
    if (orderOf(grid) !== orderOf(model.grid)) api.fromJSON({ ...model, grid }, { reuseExistingPanels: true });
    applySizes(api, groupSizes(grid), needsOf);
    fitted = shapeOf(api.toJSON().grid);
  };
  const changes = api.onDidLayoutChange(() => {
    const { grid } = api.toJSON();
    // The kit also tells of what was done here, and of tabs that came to the front.
    if (shapeOf(grid) === fitted) return;
    arranged = grid;
    fit();
  });
  const observer = new ResizeObserver(fit);
  observer.observe(place);
  return () => {
    observer.disconnect();
    changes.dispose();
  };
}

/** Which groups stand beside and below which. */
const orderOf = ({ root, orientation }: SerializedDockview["grid"]): string => {
  const visit = ({ data }: typeof root): unknown => (Array.isArray(data) ? data.map(visit) : data.id);
  return JSON.stringify([orientation, visit(root)]);
};

const shapeOf = (grid: SerializedDockview["grid"]) =>
  JSON.stringify(grid, (key, value) => (key === "activeView" ? undefined : value));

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
function needsIn({ panels }: SerializedDockview): (group: Pick<Group, "views">) => { least: Size; role: Role } {
  const tabBar = Math.round(TAB_BAR_HEIGHT * textScale());
  return ({ views }) => {
    const needs = views.map((id) => panelNeeds(panels[id]?.contentComponent ?? ""));
    return {
      least: {
        width: Math.max(0, ...needs.map(({ least }) => least.width)),
        height: Math.max(0, ...needs.map(({ least }) => least.height)) + tabBar,
      },
      role: strongestRole(needs.map(({ role }) => role)),
    };
  };
}

/** As the dock's styles have it at the normal text size. */
export const TAB_BAR_HEIGHT = 24;

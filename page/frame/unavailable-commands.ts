import { canDraw } from "../chart/overlays";
import { CHART_OVERLAYS } from "./chart-overlays";
import { MENU_DRAW_TOOLS } from "./menu-commands";

/** Commands that nobody would receive; the rows of the chart's table bring them back. The menu shows them greyed. */
export function unavailableCommands(): string[] {
  const { surface = [], dialogs = [] } = CHART_OVERLAYS;
  return [
    ...(canDraw(CHART_OVERLAYS) ? [] : [...MENU_DRAW_TOOLS.keys(), "chart.clearDrawings"]),
    ...(dialogs.some(({ id }) => id === "indicatorPicker") ? [] : ["chart.indicatorAdd"]),
    ...(surface.some(({ id }) => id === "formations") ? [] : ["view.toggleFormationenFeld"]),
  ];
}

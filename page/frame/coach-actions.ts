import { showInChart } from "../chart/open-charts";
import { COACH_MENU_COMMANDS, parseCoachCommand } from "../info/coach/coach-command";
import { FavoritesStore } from "../state/workspace/favorites-store";
import { handleMenuCommand } from "./menu-commands";

/**
 * Runs a command that the coach has suggested. The command arrives in an event that any part of the page can send, so
 * it is checked again.
 */
export function runCoachAction(command: unknown): void {
  if (typeof command !== "string") return;
  if (COACH_MENU_COMMANDS.has(command)) handleMenuCommand(command);
  else {
    const action = parseCoachCommand(command);
    if (action?.art === "favorites.add") FavoritesStore.getState().add(action.symbol);
    if (action?.art === "chart.open") showInChart(action.symbol, action.tf);
  }
}

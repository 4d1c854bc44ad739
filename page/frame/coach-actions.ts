import { type CoachCommand, parseCoachCommand } from "../info/coach-command";
import { sendEvent } from "../state/window-events";
import { FavoritesStore } from "../state/workspace/favorites-store";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { handleMenuCommand } from "./menu-commands";

/** The menu commands that an answer of the AI coach may offer: they only show things, none trades or signs out. */
export const COACH_MENU_COMMANDS: ReadonlySet<string> = new Set([
  "panels.toggleWatchlist",
  "panels.toggleTradePanel",
  "panels.togglePositions",
  "panels.toggleAccount",
  "panels.toggleAi",
  "panels.toggleHistory",
  "panels.togglePending",
  "panels.toggleCoach",
  "panels.toggleCalendar",
  "panels.toggleNews",
  "panels.toggleFootprint",
  "panels.toggleVolumeProfile",
  "panels.toggleDom",
  "panels.toggleLiquidationHeatmap",
  "panels.toggleLiquidityHeatmap",
  "broker.manage",
  "bridge.status",
  "layout.reset.beginner",
  "layout.reset.daytrader",
  "layout.reset.scalper",
  "layout.reset.multimon",
  "layout.reset.analyse",
]);

export function runCoachAction(command: unknown): void {
  if (typeof command !== "string") return;
  if (COACH_MENU_COMMANDS.has(command)) handleMenuCommand(command);
  else {
    const action = parseCoachCommand(command);
    if (action?.art === "favorites.add") FavoritesStore.getState().add(action.symbol);
    if (action?.art === "chart.open") openChart(action);
  }
}

function openChart({ symbol, tf }: CoachCommand): void {
  const { panelGroups, setGroupSymbol, setGroupTimeframe } = SymbolGroupStore.getState();
  const own = panelGroups.chart;
  const group = !own || own === "none" ? "blue" : own;
  setGroupSymbol(group, symbol);
  if (tf) setGroupTimeframe(group, tf);
  sendEvent("brantel:open-panel", { id: "chart" });
}

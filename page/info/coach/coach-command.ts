import { TIMEFRAME_CODES } from "../../state/prices/timeframes";
import type { Lookup } from "../../texts";

/** A command that the AI coach can suggest in addition to menu commands. */
export interface CoachCommand {
  art: "chart.open" | "favorites.add";
  symbol: string;
  tf?: string;
}

/**
 * The menu commands that the coach may suggest, each with the text key of its label. They only open panels and dialogs,
 * or change the layout: none of them trades or signs out. Each command is checked when it is suggested, and again
 * before it runs.
 */
export const COACH_MENU_COMMANDS: ReadonlyMap<string, string> = new Map([
  ["panels.toggleWatchlist", "menu.viewPanelWatchlist"],
  ["panels.toggleTradePanel", "menu.viewPanelTrade"],
  ["panels.togglePositions", "menu.viewPanelPositions"],
  ["panels.toggleAccount", "menu.viewPanelAccount"],
  ["panels.toggleAi", "menu.viewPanelAi"],
  ["panels.toggleHistory", "menu.viewPanelHistory"],
  ["panels.togglePending", "menu.viewPanelPending"],
  ["panels.toggleCoach", "menu.viewPanelCoach"],
  ["panels.toggleCalendar", "menu.viewPanelCalendar"],
  ["panels.toggleNews", "menu.viewPanelNews"],
  ["panels.toggleFootprint", "menu.viewPanelFootprint"],
  ["panels.toggleVolumeProfile", "menu.viewPanelVolumeProfile"],
  ["panels.toggleDom", "menu.viewPanelDom"],
  ["panels.toggleLiquidationHeatmap", "menu.viewPanelLiquidationHeatmap"],
  ["panels.toggleLiquidityHeatmap", "menu.viewPanelLiquidityHeatmap"],
  ["broker.manage", "menu.connectManage"],
  ["bridge.status", "menu.connectBridgeStatus"],
  ["layout.reset.beginner", "menu.layoutBeginner"],
  ["layout.reset.daytrader", "menu.layoutDaytrader"],
  ["layout.reset.scalper", "menu.layoutScalper"],
  ["layout.reset.multimon", "menu.layoutMultimon"],
  ["layout.reset.analyse", "menu.layoutAnalyse"],
]);

const SYMBOL = /^[A-Z0-9][A-Z0-9.]{1,19}$/;

export function parseCoachCommand(text: string): CoachCommand | null {
  const [art, name = "", ...more] = text.split(":");
  const symbol = name.trim().toUpperCase();
  if (!SYMBOL.test(symbol)) return null;
  if (art === "favorites.add") return more.length === 0 ? { art, symbol } : null;
  if (art !== "chart.open" || more.length > 1) return null;
  if (more[0] === undefined) return { art, symbol };
  const tf = more[0].trim().toUpperCase();
  return TIMEFRAME_CODES.some((code) => code === tf) ? { art, symbol, tf } : null;
}

/** Returns the command in its standard spelling, or null if the coach isn't allowed to suggest it. */
export function allowedCoachCommand(text: string): string | null {
  if (COACH_MENU_COMMANDS.has(text)) return text;
  const command = parseCoachCommand(text);
  return command && [command.art, command.symbol, command.tf].filter(Boolean).join(":");
}

/** Returns the label of the button that runs a suggested command. */
export function coachActionLabel(t: Lookup, command: string): string {
  const key = COACH_MENU_COMMANDS.get(command);
  if (key) return t(key);
  const { art, symbol, tf = "" } = parseCoachCommand(command) ?? {};
  return t(art === "chart.open" ? "coach.actionChartOpen" : "coach.actionFavoriteAdd", { symbol, tf }).trim();
}

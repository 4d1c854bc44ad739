import { TIMEFRAME_CODES } from "../../state/prices/timeframes";
import type { Lookup } from "../../texts";

/** What the AI coach may ask for beside the commands of the menu. */
export interface CoachCommand {
  art: "chart.open" | "favorites.add";
  symbol: string;
  tf?: string;
}

/**
 * The menu commands that an answer of the coach may offer, each with the text that names it: they only show things, none
 * trades or signs out. Whoever offers one and whoever runs it asks here.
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

/** The one form of a command that may be run; null for every other text. */
export function allowedCoachCommand(text: string): string | null {
  if (COACH_MENU_COMMANDS.has(text)) return text;
  const command = parseCoachCommand(text);
  return command && [command.art, command.symbol, command.tf].filter(Boolean).join(":");
}

/** What a click on an offered command does, in words. */
export function coachActionLabel(t: Lookup, command: string): string {
  const key = COACH_MENU_COMMANDS.get(command);
  if (key) return t(key);
  const { art, symbol, tf = "" } = parseCoachCommand(command) ?? {};
  return t(art === "chart.open" ? "coach.actionChartOpen" : "coach.actionFavoriteAdd", { symbol, tf }).trim();
}

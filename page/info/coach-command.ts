import { TIMEFRAME_CODES } from "../state/prices/timeframes";

/** What the AI coach may ask for beside the commands of the menu. */
export interface CoachCommand {
  art: "chart.open" | "favorites.add";
  symbol: string;
  tf?: string;
}

const SYMBOL = /^[A-Z0-9][A-Z0-9.]{1,19}$/;

export function parseCoachCommand(text: string): CoachCommand | null {
  const [art, name = "", ...more] = text.split(":");
  const symbol = name.trim().toUpperCase();
  if (!SYMBOL.test(symbol)) return null;
  if (art === "favorites.add") return more.length === 0 ? { art, symbol } : null;
  if (art !== "chart.open" || more.length > 1) return null;
  const [tf] = more;
  if (tf === undefined) return { art, symbol };
  return TIMEFRAME_CODES.some((code) => code === tf) ? { art, symbol, tf } : null;
}

import { isRecord } from "../../../../src/page-api/is-record";
import { finiteOrNull, textOrNull } from "../../../state/numbers";
import { apiClient } from "../../../state/server/api-client";

export const BACKTEST_DAYS = [7, 14, 21, 30] as const;

const NUMBERS = [
  "tage",
  "einsatzUsd",
  "hebel",
  "halteMinuten",
  "schwelleUsd",
  "minTrades",
  "maxTradesTag",
  "summeGvUsd",
  "liquidiert",
  "gewinner",
  "verlierer",
  "unentschieden",
  "verworfen",
  "wegenTageslimit",
  "nichtAnalysiert",
  "gebuehrenUsd",
] as const;

/**
 * What the automatic trading would have earned in the past, with the settings that are stored on the server. The user
 * chooses how many days are tested (see `BACKTEST_DAYS`).
 */
export type Backtest = Record<(typeof NUMBERS)[number], number> & { trades: BacktestTrade[] };

export interface BacktestTrade {
  signalZeit: string | null;
  coin: string | null;
  richtung: string | null;
  ballungTrades: number | null;
  ballungUsd: number | null;
  gvUsd: number;
  gvProzent: number;
}

export async function fetchBacktest(days: number): Promise<Backtest> {
  const answer = await apiClient.get(`/api/whale/backtest?tage=${days}`);
  if (!isRecord(answer) || !Array.isArray(answer.trades) || !NUMBERS.every((name) => Number.isFinite(answer[name])))
    throw new Error("no backtest");
  const trades = answer.trades.filter(isRecord).map((trade) => ({
    signalZeit: textOrNull(trade.signalZeit),
    coin: textOrNull(trade.coin),
    richtung: textOrNull(trade.richtung),
    ballungTrades: finiteOrNull(trade.ballungTrades),
    ballungUsd: finiteOrNull(trade.ballungUsd),
    gvUsd: finiteOrNull(trade.gvUsd) ?? 0,
    gvProzent: finiteOrNull(trade.gvProzent) ?? 0,
  }));
  return { ...(answer as Backtest), trades };
}

import type { BarsAhead } from "../../state/accounts/account-clock";
import { timeframeSeconds } from "../../state/prices/timeframes";
import { barTimeOf } from "../bar-time";
import type { TradingWeek } from "../price-chart/trading-week";

/**
 * A shorter gap isn't reported, because the candles of another computer always reach the server a few minutes late.
 */
const LEAST_GAP_S = 900;

/**
 * Finds the first missing candles in the chart of an account on another computer. The server has only the candles that
 * the other computer has uploaded, and these can end hours ago. This terminal adds newer candles from the live prices,
 * so candles are missing for the time after the last uploaded candle in which no prices arrived here.
 */
export class CandleGap {
  /** When no prices arrived, in seconds, UTC. */
  private readonly _pauses: { from: number; to: number }[] = [];
  private _heardAt = 0;

  constructor(private readonly _timeframe: string) {}

  /** Call with the current time when a price arrives, even if the price is the same as before. */
  hear(now: number): void {
    if (now - this._heardAt >= LEAST_GAP_S) this._pauses.push({ from: this._heardAt, to: now });
    this._heardAt = now;
  }

  /**
   * Returns the time after which candles are missing, or null if none are missing. Times when the market is closed
   * don't count. `whole` is the time until which the candles are certainly complete. `whole` and the result are times
   * by the clock of the chart's bars.
   */
  after(whole: number, now: number, week: TradingWeek, ahead: BarsAhead): number | null {
    const length = timeframeSeconds(this._timeframe);
    for (const { from, to } of [...this._pauses, { from: this._heardAt, to: now }]) {
      const begin = Math.max(whole, barTimeOf(from, ahead));
      // The candle that was running when the prices came back isn't missing.
      const end = Math.floor(barTimeOf(to, ahead) / length) * length;
      if (end > begin && week.tradedBetween(begin, end) >= LEAST_GAP_S) return begin;
    }
    return null;
  }
}

import { Clock } from "lucide-react";
import { useNow } from "../../state/use-now";
import { worldTime } from "../../state/when";
import { classes } from "../../ui";
import { barTimeOf } from "../bar-time";
import type { ChartOverlayProps } from "../contract";
import { useBarsAhead } from "../use-bars-ahead";
import styles from "./CandleCountdown.module.css";
import { candleSecondsLeft, formatCountdown } from "./candle-countdown";

const SOON = 10;

export function CandleCountdown(chart: ChartOverlayProps) {
  const { timeframe, dataSource, barsRef, hasCandles, rests } = chart;
  // Use the account's clock, because its daily and four-hour candles end by that clock.
  const now = barTimeOf(worldTime(useNow()) / 1000, useBarsAhead(chart) ?? 0) * 1000;
  // Until the new candles are loaded, `barsRef` can still have candles of another timeframe.
  const newest = hasCandles ? barsRef.current.at(-1)?.time : undefined;
  const left = candleSecondsLeft(timeframe, now, dataSource === "bitget", newest);
  // Show nothing while the market is closed, or while it isn't known when the weekly candle of a MetaTrader account
  // ends.
  if (rests || (timeframe === "W1" && dataSource !== "bitget" && newest === undefined)) return null;
  return (
    <span
      className={classes(styles.countdown, left <= SOON && styles.soon, left <= SOON && left % 2 > 0 && styles.dimmed)}
      role="timer"
      data-tooltip="Zeit bis zum Schluss der aktuellen Kerze"
    >
      <Clock />
      <span className={styles.time}>{formatCountdown(left)}</span>
    </span>
  );
}

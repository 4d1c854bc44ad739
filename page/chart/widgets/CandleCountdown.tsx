import { Clock } from "lucide-react";
import { useEffect, useState } from "react";
import { classes } from "../../ui";
import type { ChartOverlayProps } from "../contract";
import { useBarsAhead } from "../use-bars-ahead";
import styles from "./CandleCountdown.module.css";
import { candleSecondsLeft, formatCountdown } from "./candle-countdown";

const SOON = 10;

export function CandleCountdown(chart: ChartOverlayProps) {
  const { timeframe, dataSource } = chart;
  const [, tick] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => tick((count) => count + 1), 1000);
    return () => clearInterval(timer);
  }, []);
  // An account's days and four hours end by its own clock.
  const now = Date.now() + (useBarsAhead(chart) ?? 0) * 1000;
  const left = candleSecondsLeft(timeframe, now, dataSource === "bitget");
  return (
    <span
      className={classes(styles.countdown, left <= SOON && styles.soon)}
      role="timer"
      data-tooltip="Zeit bis zum Schluss der aktuellen Kerze"
    >
      <Clock />
      <span className={styles.time}>{formatCountdown(left)}</span>
    </span>
  );
}

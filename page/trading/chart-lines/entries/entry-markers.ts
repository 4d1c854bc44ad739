import { lastBarAt } from "../../../chart/last-bar-at";
import type { CandleMarker } from "../../../chart/use-series-markers";
import type { CryptoEntriesAnswer } from "../../../state/server/crypto-types";
import type { Candle } from "../../../state/types";
import { formatSize } from "../../../ui/format";

type Share = "oben" | "mitte" | "unten";

/** The marks for an entry near the high, in the middle or near the low of its candle. */
export const FILL_POSITION_MARKS: Readonly<Record<Share, string>> = { oben: "⌃", mitte: "–", unten: "⌄" };

const LOOKS = {
  long: { position: "belowBar", shape: "arrowUp", color: "#22c55e", name: "L" },
  short: { position: "aboveBar", shape: "arrowDown", color: "#ef4444", name: "S" },
} as const;

/** Returns one arrow for each entry, sorted by time. If `quantityPrecision` is null, the arrows show no sizes. */
export function entryMarkers(
  { seiten }: CryptoEntriesAnswer,
  bars: readonly Candle[],
  quantityPrecision: number | null,
): CandleMarker[] {
  const markers = seiten.flatMap(({ seite, einstiege }) => {
    const { name, ...look } = LOOKS[seite];
    return einstiege.map(({ zeitMs, preis, menge }): CandleMarker => {
      const time = Math.floor(zeitMs / 1000);
      const bar = barAtTime(bars, time);
      const share = bar && fillPositionClass(positionInBar(preis, bar.low, bar.high));
      const amount = quantityPrecision === null ? "" : formatSize(menge, quantityPrecision);
      return { time, ...look, text: [name, amount, share && FILL_POSITION_MARKS[share]].filter(Boolean).join(" ") };
    });
  });
  return markers.sort((a, b) => a.time - b.time);
}

/** Returns the last bar that began at or before `time`. The time is in seconds. */
export const barAtTime = <Bar extends { time: number }>(bars: readonly Bar[], time: number): Bar | null =>
  bars[lastBarAt(bars, time)] ?? null;

/** Returns where the price lies in its bar: 0 is the low, and 1 is the high. Returns null for invalid prices. */
export function positionInBar(price: number, low: number, high: number): number | null {
  if (![price, low, high].every(Number.isFinite) || high < low) return null;
  return high === low ? 0.5 : Math.min(1, Math.max(0, (price - low) / (high - low)));
}

export function fillPositionClass(share: number | null): Share | null {
  if (share === null) return null;
  if (share >= 0.66) return "oben";
  return share <= 0.33 ? "unten" : "mitte";
}

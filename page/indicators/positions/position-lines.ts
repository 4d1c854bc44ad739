import { barTimeOf } from "../../chart/bar-time";
import { lastBarAt } from "../../chart/last-bar-at";
import { formatRangePrice } from "../../feeds/zones/price-range-text";
import type { BarsAhead } from "../../state/accounts/account-clock";
import { formatUsdShort } from "../../ui/format";
import type { PositionenFilter, PositionenSettings } from "../overlays/positionen-store";
import type { LargePositions, Position, Side, SizeClass } from "./large-positions";

/** A line on the chart at the price at which a position would be liquidated. */
export interface PositionLine {
  /** The times of the candles where the line starts and ends. Null means the edge of the chart. */
  start: number | null;
  ende: number | null;
  preis: number;
  seite: Side;
  art: "geschaetzt" | "echt";
  stufe: SizeClass;
  usd: number;
  text: string;
  /** The text of the tooltip. */
  schild: string;
}

/**
 * Returns a line for each position that the settings include. `barsAhead`: how far the bars' times are ahead of UTC.
 */
export function buildPositionLines(
  { geschaetzt, echt }: LargePositions,
  bars: readonly { time: number }[],
  settings: Omit<PositionenSettings, "enabled">,
  barsAhead: BarsAhead = 0,
): PositionLine[] {
  const barAt = (ms: number) => bars[lastBarAt(bars, barTimeOf(Math.floor(ms / 1000), barsAhead))]?.time ?? null;
  const isWanted = ({ stufe }: Position) => matchesPositionFilter(stufe, settings.filter);
  const lines: PositionLine[] = [];
  if (settings.geschaetzt)
    for (const position of geschaetzt.filter(isWanted))
      for (const { hebel, preis, getroffen } of position.liq) {
        if (!settings.hebel.includes(hebel)) continue;
        const { seit, seite, stufe, usd, quellen } = position;
        const ende = getroffen === null ? null : barAt(getroffen);
        // Skip a line that the price reached before the first candle, because the line ended there.
        if (getroffen !== null && ende === null) continue;
        lines.push({
          start: barAt(seit),
          ende,
          preis,
          seite,
          art: "geschaetzt",
          stufe,
          usd,
          text: `≈ ${letterOf(seite)} ${formatUsdShort(usd)} ${hebel}x`,
          schild:
            `Geschätzt: ${sizeAndEntry(position)} · Liquidation bei ${hebel}x ≈ ${formatRangePrice(preis)}` +
            `${getroffen === null ? "" : " · getroffen"} (${quellen.join("+")})`,
        });
      }
  if (settings.echt)
    for (const position of echt.filter(isWanted)) {
      const { seit, seite, stufe, usd, liq, hebel, modus, adresse } = position;
      if (liq === null) continue;
      const leverage = hebel === null ? "" : `${Math.round(hebel)}x`;
      lines.push({
        start: barAt(seit),
        ende: null,
        preis: liq,
        seite,
        art: "echt",
        stufe,
        usd,
        text: `ECHT ${letterOf(seite)} ${formatUsdShort(usd)} ${leverage}`.trimEnd(),
        schild:
          `Echt (Hyperliquid ${adresse}): ${sizeAndEntry(position)}${leverage && ` · ${leverage}`}` +
          `${modus && ` ${modus}`} · Liquidation ${formatRangePrice(liq)}`,
      });
    }
  return lines;
}

/** A numeric filter is a minimum size in USD. The server has already left out smaller positions. */
const matchesPositionFilter = (stufe: SizeClass, filter: PositionenFilter): boolean =>
  typeof filter === "number" || stufe === "institutionell" || (filter === "gross" && stufe === "gross");

const letterOf = (side: Side) => (side === "long" ? "L" : "S");

const sizeAndEntry = ({ seite, usd, einstieg }: Position) =>
  `${seite === "long" ? "Long" : "Short"} ${formatUsdShort(usd)} ab ${formatRangePrice(einstieg)}`;

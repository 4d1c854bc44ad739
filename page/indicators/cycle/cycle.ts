import { formatRangePrice } from "../../feeds/zones/price-range-text";
import { instrumentOf } from "../../state/accounts/symbols/instrument";
import type { Lookup } from "../../texts";
import { formatSize } from "../../ui/format";
import type { CycleData } from "./cycle-data";

export interface CycleLine {
  t: number;
  art: "halving" | "wahl";
  text: string;
  geschaetzt: boolean;
}

export interface CycleHigh {
  t: number;
  preis: number;
  text: string;
}

/**
 * The channel of Bitcoin's long-term growth. On a logarithmic scale, its middle is `a + b × ln(days since the first
 * block)`, and `lnUnten` and `lnOben` are the distances of the lower and the upper edge from the middle.
 */
export interface CycleChannel {
  a: number;
  b: number;
  lnUnten: number;
  lnOben: number;
}

export const isBitcoin = (symbol: string): boolean => instrumentOf(symbol).own === "BTCUSD";

export function cycleMarkers(data: CycleData, t: Lookup): { linien: CycleLine[]; punkte: CycleHigh[] } {
  const year = (datum: string) => datum.slice(0, 4);
  return {
    linien: [
      ...data.halvings.map(({ t: time, datum, geschaetzt }) => ({
        t: time,
        art: "halving" as const,
        text: `${t("zyklus.halving")} ${year(datum)}${geschaetzt ? " ~" : ""}`,
        geschaetzt,
      })),
      ...data.usWahlen.map(({ t: time, datum, geschaetzt }) => ({
        t: time,
        art: "wahl" as const,
        text: `${t("zyklus.wahl")} ${year(datum)}`,
        geschaetzt,
      })),
    ],
    punkte: data.hochs.map(({ t: time, preis, laufend }) => ({
      t: time,
      preis,
      text: `${laufend ? t("zyklus.hoch") : "ATH"} ${formatRangePrice(preis)}`,
    })),
  };
}

export function cycleChannelParams({ kanal, woche }: CycleData): CycleChannel | null {
  if (!kanal || !woche) return null;
  const { unten, mitte, oben } = woche;
  return {
    a: kanal.a,
    b: kanal.b,
    lnUnten: Math.log(unten) - Math.log(mitte),
    lnOben: Math.log(oben) - Math.log(mitte),
  };
}

const FIRST_BLOCK = Date.parse("2009-01-03T00:00:00Z") / 1000;
const DAY = 86_400;

export function cycleChannelAt({ a, b, lnUnten, lnOben }: CycleChannel, time: number) {
  const days = (time - FIRST_BLOCK) / DAY;
  if (!(days > 0)) return null;
  const middle = a + b * Math.log(days);
  return { unten: Math.exp(middle + lnUnten), mitte: Math.exp(middle), oben: Math.exp(middle + lnOben) };
}

/** Returns short sentences that describe the state of the current cycle. */
export function cycleSummaryLines({ tagNachHalving, abstandAthPct, kanal }: CycleData, t: Lookup): string[] {
  const lines: string[] = [];
  if (tagNachHalving !== null) lines.push(t("zyklus.klarTag", { n: tagNachHalving }));
  if (abstandAthPct !== null)
    lines.push(
      abstandAthPct < 0
        ? t("zyklus.klarUnterHoch", { p: formatSize(Math.abs(abstandAthPct), 1) })
        : t("zyklus.klarAmHoch"),
    );
  if (typeof kanal?.lage === "number") lines.push(t("zyklus.klarKanal", { p: Math.round(kanal.lage * 100) }));
  return lines;
}

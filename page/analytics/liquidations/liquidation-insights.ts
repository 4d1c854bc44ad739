import type { LiquidationPoint } from "../../feeds/liquidations/liquidations";
import type { Lookup } from "../../texts";
import { formatShort } from "../../ui/format";
import { BIG_LIQUIDATION_USDT } from "../heatmap/liquidations/liquidation-heatmap";
import type { OrderFlowInsight } from "../source/OrderFlowExplainer";
import { HOUR_MS } from "./liquidation-buffer";

const BIG_WINDOW_MS = 300_000;
/** If longs or shorts make up more than this share of the last hour's liquidations, the panel points this out. */
const DOMINANCE = 0.7;

export interface LiquidationSummary {
  /** The liquidated longs (`longs1h`) and shorts (`shorts1h`) of the last hour, in USDT. */
  longs1h: number;
  shorts1h: number;
  /** The share of longs in the value of the last hour's liquidations, from 0 to 1. Null if nothing was liquidated. */
  longShare: number | null;
  /** The largest liquidation of the last five minutes. Null if none was worth at least `BIG_LIQUIDATION_USDT`. */
  bigEvent: { side: LiquidationPoint["side"]; notionalUsdt: number; ageMs: number } | null;
}

export function summarizeRecentLiquidations(events: readonly LiquidationPoint[], now: number): LiquidationSummary {
  let [longs1h, shorts1h] = [0, 0];
  let bigEvent: LiquidationSummary["bigEvent"] = null;
  for (const { ts, side, notionalUsdt } of events) {
    if (notionalUsdt === null || ts < now - HOUR_MS) continue;
    if (side === "long") longs1h += notionalUsdt;
    else shorts1h += notionalUsdt;
    const isBig = ts >= now - BIG_WINDOW_MS && notionalUsdt >= BIG_LIQUIDATION_USDT;
    if (isBig && notionalUsdt > (bigEvent?.notionalUsdt ?? 0)) bigEvent = { side, notionalUsdt, ageMs: now - ts };
  }
  const sum = longs1h + shorts1h;
  return { longs1h, shorts1h, longShare: sum > 0 ? longs1h / sum : null, bigEvent };
}

export function liquidationInsights({ longShare, bigEvent }: LiquidationSummary, t: Lookup): OrderFlowInsight[] {
  const insights = [sharesInsight(longShare, t)];
  if (bigEvent) {
    const { side, notionalUsdt, ageMs } = bigEvent;
    const text = t("ofexplain.liq.bigEvent", {
      min: Math.max(1, Math.round(ageMs / 60_000)),
      amount: formatShort(notionalUsdt),
      side: t(side === "long" ? "ofexplain.liq.sideLong" : "ofexplain.liq.sideShort"),
    });
    insights.push({ tone: "info", text });
  }
  return insights;
}

function sharesInsight(longShare: number | null, t: Lookup): OrderFlowInsight {
  if (longShare === null) return { tone: "info", text: t("ofexplain.liq.quiet") };
  const pct = (share: number) => ({ pct: Math.round(share * 100) });
  if (longShare > DOMINANCE) return { tone: "sellers", text: t("ofexplain.liq.mostlyLongs", pct(longShare)) };
  if (1 - longShare > DOMINANCE) return { tone: "buyers", text: t("ofexplain.liq.mostlyShorts", pct(1 - longShare)) };
  return { tone: "neutral", text: t("ofexplain.liq.balanced") };
}

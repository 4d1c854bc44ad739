import { LineStyle } from "lightweight-charts";
import type { PriceLine, PriceLineKind, PriceLineSource } from "../price-line";

type Looked = Pick<PriceLine, "kind" | "source">;

export const AI_PRICE_LINE_COLOR = "#d946ef";

/** The colours are the same in every theme, because users recognise their levels by colour. */
export const PRICE_LINE_COLORS: Readonly<Record<PriceLineKind, string>> = {
  sl: "#ef4444",
  tp: "#22c55e",
  entry: "#8b5cf6",
  alert: "#f4ba34",
  liq: "#ef4444",
  stopout: "#f97316",
  liqpreview: "#fdba74",
  be: "#e879f9",
  tranche: "#2dd4bf",
  holding: "#a78bfa",
  limitSell: "#34d399",
  limitBuy: "#60a5fa",
  buy: "#22c55e",
  sell: "#ef4444",
  close: "#f4ba34",
  maker: "#a78bfa",
};

/** Returns true for alerts, unsent orders and estimated liquidation prices. They are drawn hollow, all others filled. */
export const isPlanned = ({ kind, source }: Looked): boolean =>
  PLANNED_SOURCES.has(source) || kind === "liqpreview" || kind === "stopout";

const PLANNED_SOURCES: ReadonlySet<PriceLineSource> = new Set<PriceLineSource>(["draft", "risk", "alert"]);

const KIND_STYLES: Partial<Record<PriceLineKind, LineStyle>> = {
  liqpreview: LineStyle.LargeDashed,
  tranche: LineStyle.SparseDotted,
  alert: LineStyle.Dashed,
  liq: LineStyle.Dashed,
  stopout: LineStyle.Dashed,
  be: LineStyle.Dashed,
  entry: LineStyle.Solid,
  holding: LineStyle.Solid,
  limitSell: LineStyle.Dashed,
  limitBuy: LineStyle.Dashed,
  buy: LineStyle.Solid,
  sell: LineStyle.Solid,
  close: LineStyle.Solid,
};

export const priceLineColor = ({ kind, source }: Looked): string =>
  source === "ki" ? AI_PRICE_LINE_COLOR : PRICE_LINE_COLORS[kind];

export function priceLineStyle({ kind, source }: Looked): LineStyle {
  if (source === "ki" || source === "draft") return LineStyle.Dashed;
  return source === "plan" ? LineStyle.Dotted : (KIND_STYLES[kind] ?? LineStyle.Dotted);
}

const WIDE: ReadonlySet<PriceLineKind> = new Set<PriceLineKind>(["buy", "sell", "close", "maker"]);

export const priceLineWidth = ({ kind }: Looked): 1 | 2 => (WIDE.has(kind) ? 2 : 1);

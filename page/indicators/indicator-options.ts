export const PRICE_SOURCES = [
  { value: "close", label: "Close" },
  { value: "open", label: "Open" },
  { value: "high", label: "High" },
  { value: "low", label: "Low" },
  { value: "hl2", label: "HL/2" },
  { value: "hlc3", label: "HLC/3" },
  { value: "ohlc4", label: "OHLC/4" },
] as const;

export type PriceSource = (typeof PRICE_SOURCES)[number]["value"];

/** Where a VWAP starts: each day, week or month, at the all-time high or low, at a picked candle or the oldest one. */
export const VWAP_ANCHORS = [
  { value: "tag", label: "Je Tag" },
  { value: "woche", label: "Je Woche" },
  { value: "monat", label: "Je Monat" },
  { value: "ath", label: "Ab dem Allzeithoch" },
  { value: "atl", label: "Ab dem Allzeittief" },
  { value: "manuell", label: "Selbst im Chart setzen" },
  { value: "gesamt", label: "Alles (ueber alle geladenen Kerzen)" },
] as const;

export type VwapAnchor = (typeof VWAP_ANCHORS)[number]["value"];

export const INDICATOR_PALETTE = {
  gold: "#f4ba34",
  blue: "#3b82f6",
  red: "#ef4444",
  green: "#22c55e",
  violet: "#9b87f5",
  cyan: "#06b6d4",
  orange: "#fb923c",
  pink: "#ec4899",
} as const;

/** The default colours of lines that don't use `INDICATOR_PALETTE`. */
export const INDICATOR_COLOURS = {
  rsi: "#7E57C2",
  rsiMa: "#FFEB3B",
  macd: "#2962FF",
  signal: "#FF6D00",
  bbBasis: "#2962FF",
  bbBand: "#F23645",
  bbLower: "#089981",
  ichTenkan: "#2962FF",
  ichKijun: "#B71C1C",
  ichChikou: "#43A047",
  ichA: "#A5D6A7",
  ichB: "#EF9A9A",
  stochK: "#2962FF",
  stochD: "#FF6D00",
  stUp: "#4CAF50",
  stDown: "#FF5252",
  sar: "#2962FF",
  pivot: "#FB8C00",
  pivotM: "#9E9E9E",
  eroeffnungTag: "#FFB74D",
  eroeffnungWoche: "#64B5F6",
  eroeffnungMonat: "#BA68C8",
  vwap: "#2962FF",
  vwapBand: "#4CAF50",
  vwapBand2: "#808000",
  vwapBand3: "#008080",
} as const;

import { candleSourceOrder } from "../feeds/rest/candles";
import type { Lookup } from "../texts";

const MARKET_NAMES: Readonly<Record<string, string>> = { binance: "Binance", oanda: "OANDA", server: "Server-Cache" };

const marketPriceTag = (source: string | null, t: Lookup): string | null =>
  source !== null && Object.hasOwn(MARKET_NAMES, source)
    ? t("chart.marketPriceTag", { src: MARKET_NAMES[source] })
    : null;

/** Returns the label for the price source of a chart that shows a MetaTrader account. */
export function sourceLegendLabel(sourceKind: string | null, broker: string, platform: string, t: Lookup): string {
  const account = `${broker} (${platform.toUpperCase()})`;
  if (sourceKind === "merged") return `${account} · gemischt`;
  const tag = marketPriceTag(sourceKind, t);
  return tag ? `${account} · ${tag}` : account;
}

/** Returns the label for the price source of a chart that shows an exchange. */
export function cryptoSourceLabel(sourceKind: string | null, exchangeLabel: string, t: Lookup): string {
  return sourceKind === "bitget" ? exchangeLabel : (marketPriceTag(sourceKind, t) ?? "…");
}

/** Returns the name of the market whose public prices a chart shows for this symbol if no account provides prices. */
export const referenceMarketName = (symbol: string): string =>
  MARKET_NAMES[candleSourceOrder(symbol, false)[0] ?? ""] ?? "Demo";

/** The symbols that a chart offers while no account is active. */
export const CHART_SYMBOL_CHOICES: readonly string[] = [
  "XAUUSD",
  "BTCUSD",
  "ETHUSD",
  "EURUSD",
  "GBPUSD",
  "NAS100",
  "US30",
  "SPX500",
  "USOIL",
];

import type { ChartOverlayProps } from "../../chart/contract";
import { isBitgetExchange } from "../../feeds/catalogue";
import { apiClient } from "../../state/server/api-client";

/** The source of the bars in which the server looks for patterns. */
export interface FormationSource {
  source: "bitget" | "binance" | "terminal";
  broker?: string;
}

const enc = encodeURIComponent;

/** Returns the server's answer unchecked. `buildFormationModel` checks it. */
export const fetchFormationen = (symbol: string, { source, broker }: FormationSource) =>
  apiClient.get(
    `/api/market/formationen?symbol=${enc(symbol)}&source=${source}${broker ? `&broker=${enc(broker)}` : ""}`,
  );

/** Returns the name under which the server stores the bars from a broker. */
export const brokerSourceSlug = (broker: string, platform: string): string =>
  `${broker || "unknown"}${platform && `-${platform}`}`
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, 48) || "unknown";

type Shown = Pick<ChartOverlayProps, "dataSource" | "brokerBinding" | "marketType" | "crypto">;

/** Returns where the server finds patterns for the chart's market, or null if the server has no such patterns. */
export function formationSourceOf({ dataSource, brokerBinding, marketType, crypto }: Shown): FormationSource | null {
  const { exchangeId } = crypto;
  if (exchangeId !== null && (!isBitgetExchange(exchangeId) || marketType !== "usdt-futures")) return null;
  if (dataSource === "bitget") return { source: "bitget" };
  if (!brokerBinding || brokerBinding.platform === "crypto") return null;
  return { source: "terminal", broker: brokerSourceSlug(brokerBinding.broker, brokerBinding.platform) };
}

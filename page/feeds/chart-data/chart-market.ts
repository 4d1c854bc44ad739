import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import type { LinkGroup } from "../../state/types";
import type { BitgetMarket } from "../market-types";
import type { ChartMarketResolution } from "./types";

export interface ChartMarketRequest {
  connected: boolean;
  group: LinkGroup;
  override: BitgetMarket | null;
  /** What the chart shows already. */
  shown: BitgetMarket | null;
}

export interface TicketMarket {
  group: LinkGroup;
  market: CryptoMarket;
}

/**
 * The market whose candles a Bitget chart shows: the user's choice, else the one that his tickets there trade on. Where they
 * differ it keeps the one that it shows, and begins with that of the first one: the ticket that was used last.
 */
export function resolveChartMarket(
  { connected, group, override, shown }: ChartMarketRequest,
  tickets: readonly TicketMarket[],
): ChartMarketResolution {
  if (!connected) return { status: "unavailable" };
  if (override !== null) return { status: "ready", marketType: override, origin: "override" };

  const ofGroup = group === "none" ? [] : tickets.filter((ticket) => ticket.group === group);
  const followed = ofGroup.length > 0 ? ofGroup : tickets;
  const markets = followed.map(({ market }) => (market === "spot" ? "spot" : "usdt-futures"));
  const [first] = markets;
  if (first === undefined) return { status: "ready", marketType: "usdt-futures", origin: "default" };
  return {
    status: "ready",
    marketType: shown !== null && markets.includes(shown) ? shown : first,
    origin: ofGroup.length > 0 ? "group" : "connection",
  };
}

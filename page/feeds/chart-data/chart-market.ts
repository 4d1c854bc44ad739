import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import type { LinkGroup } from "../../state/types";
import type { BitgetMarket } from "../market-types";
import type { ChartMarketResolution } from "./types";

export interface ChartMarketRequest {
  connected: boolean;
  group: LinkGroup;
  override: BitgetMarket | null;
  /** The market that the chart already shows. */
  shown: BitgetMarket | null;
}

export interface TicketMarket {
  group: LinkGroup;
  market: CryptoMarket;
}

/**
 * Returns the market whose candles a Bitget chart shows: the user's choice for the chart, or else the market of the
 * user's order tickets. If the chart is linked with some tickets (`group`), only these count. If there are tickets for
 * both markets, the chart keeps its market. A new chart takes the market of the most recently used ticket, which is the
 * first in `tickets`.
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

import type { LinkGroup } from "../../state/types";
import { isBitgetMarket } from "../rest/bitget-rest";
import type { TradePanelMarket } from "./trade-panel-markets";
import type { ChartMarketResolution } from "./types";

export interface ChartMarketRequest {
  userId: string | null;
  connectionId: string | null;
  connected: boolean;
  group: LinkGroup;
  override: string | null;
}

type RegisteredMarket = Pick<TradePanelMarket, "userId" | "connectionId" | "group"> & { market: string };

/** The market whose candles a Bitget chart shows: the user's choice, else the one that his trade panels trade on. */
export function resolveChartMarket(
  { userId, connectionId, connected, group, override }: ChartMarketRequest,
  registeredTradePanels: readonly RegisteredMarket[],
): ChartMarketResolution {
  if (!userId || !connectionId || !connected) return { status: "unavailable" };
  if (override !== null)
    return isBitgetMarket(override)
      ? { status: "ready", marketType: override, origin: "override" }
      : { status: "invalid" };

  const ofConnection = registeredTradePanels.filter(
    (panel) => panel.userId === userId && panel.connectionId === connectionId,
  );
  const ofGroup = group === "none" ? [] : ofConnection.filter((panel) => panel.group === group);
  const markets = new Set((ofGroup.length > 0 ? ofGroup : ofConnection).map((panel) => panel.market));
  const [market] = markets;
  if (market === undefined) return { status: "ready", marketType: "usdt-futures", origin: "default" };
  if ([...markets].some((name) => name !== "spot" && name !== "futures")) return { status: "invalid" };
  if (markets.size > 1) return { status: "ambiguous" };
  return {
    status: "ready",
    marketType: market === "spot" ? "spot" : "usdt-futures",
    origin: ofGroup.length > 0 ? "group" : "connection",
  };
}

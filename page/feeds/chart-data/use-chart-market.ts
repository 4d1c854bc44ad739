import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { isCryptoConnectionId } from "../../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../../state/server/auth-store";
import { useTicketsAt } from "../../state/trade-route/open-tickets";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { isBitgetExchange } from "../catalogue";
import type { BitgetMarket } from "../market-types";
import { resolveChartMarket } from "./chart-market";
import type { ChartMarketState } from "./types";

interface ScopedMarket {
  scope: string;
  market: BitgetMarket;
}

/**
 * Returns the market (spot or futures) that a panel's Bitget chart shows. A market that the user has chosen is used
 * only for the same user, connection and panel.
 */
export function useChartMarket(panelId: string, connectionId: string | null, connected: boolean): ChartMarketState {
  const userId = AuthStore((state) => state.userId);
  const authenticated = AuthStore((state) => state.authenticated);
  const panelGroups = SymbolGroupStore((state) => state.panelGroups);
  const tickets = useTicketsAt(connectionId);
  const [chosen, setChosen] = useState<ScopedMarket | null>(null);
  const shown = useRef<ScopedMarket | null>(null);

  const scope = JSON.stringify([userId, connectionId, panelId]);
  const override = chosen?.scope === scope ? chosen.market : null;
  const supported = connectionId !== null && isCryptoConnectionId(connectionId) && isBitgetExchange(connectionId);
  const available = connected && authenticated && supported && userId !== null;
  const setOverride = useCallback((market: BitgetMarket | null) => setChosen(market && { scope, market }), [scope]);
  const state = useMemo(() => {
    const groupOf = (id: string) => panelGroups[id] ?? "none";
    const last = shown.current?.scope === scope ? shown.current.market : null;
    const resolution = resolveChartMarket(
      { connected: available, group: groupOf(panelId), override, shown: last },
      tickets.flatMap(({ market, panelId: id }) => (market ? [{ market, group: groupOf(id) }] : [])),
    );
    const marketType = resolution.status === "ready" ? resolution.marketType : null;
    const identity = JSON.stringify(["bitget-chart-v2", userId, connectionId, marketType, "LAST", "UTC-calendar"]);
    return { resolution, marketType, override, supported, identity, setOverride };
  }, [userId, connectionId, panelId, scope, available, panelGroups, override, tickets, supported, setOverride]);
  const { resolution } = state;
  useEffect(() => {
    // Don't remember the default market, because the user has not chosen it.
    const isChosen = resolution.status === "ready" && resolution.origin !== "default";
    if (isChosen) shown.current = { scope, market: resolution.marketType };
  }, [scope, resolution]);
  return state;
}

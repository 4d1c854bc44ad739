import { useCallback, useMemo, useState } from "react";
import { isCryptoConnectionId } from "../../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../../state/server/auth-store";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { isBitgetExchange } from "../catalogue";
import type { BitgetMarket } from "../market-types";
import { resolveChartMarket } from "./chart-market";
import { useTradePanelMarketRegistry } from "./trade-panel-markets";
import type { ChartMarketState } from "./types";

/** The market of a panel's Bitget chart. The user's own choice lasts while user, connection and panel are the same. */
export function useChartMarket(panelId: string, connectionId: string | null, connected: boolean): ChartMarketState {
  const userId = AuthStore((state) => state.userId);
  const authenticated = AuthStore((state) => state.authenticated);
  const group = SymbolGroupStore((state) => state.panelGroups[panelId] ?? "none");
  const tradePanels = useTradePanelMarketRegistry((state) => state.entries);
  const [chosen, setChosen] = useState<{ scope: string; market: BitgetMarket } | null>(null);

  const scope = JSON.stringify([userId, connectionId, panelId]);
  const override = chosen?.scope === scope ? chosen.market : null;
  const supported = connectionId !== null && isCryptoConnectionId(connectionId) && isBitgetExchange(connectionId);
  const available = connected && authenticated && supported;
  const setOverride = useCallback((market: BitgetMarket | null) => setChosen(market && { scope, market }), [scope]);
  return useMemo(() => {
    const request = { userId, connectionId, connected: available, group, override };
    const resolution = resolveChartMarket(request, tradePanels);
    const marketType = resolution.status === "ready" ? resolution.marketType : null;
    const identity = JSON.stringify(["bitget-chart-v2", userId, connectionId, marketType, "LAST", "UTC-calendar"]);
    return { resolution, marketType, override, supported, identity, setOverride };
  }, [userId, connectionId, available, group, override, tradePanels, supported, setOverride]);
}

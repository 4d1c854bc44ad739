import { useMemo } from "react";
import { isBitgetExchange } from "../../feeds/catalogue";
import type { ChartMarketState, ChartSourceState } from "../../feeds/chart-data/types";
import { useChartMarket } from "../../feeds/chart-data/use-chart-market";
import { useChartSource } from "../../feeds/chart-data/use-chart-source";
import { useAccountsKnown } from "../../state/accounts/accounts-known";
import { BrokerStore, useConnections } from "../../state/accounts/broker-store";
import { useAccountKey } from "../../state/accounts/identity";
import { exchangeOfConnection, toExchangeSymbol } from "../../state/accounts/symbols/crypto-catalogue";
import type { Connection } from "../../state/types";
import type { ChartCrypto } from "../contract";

/**
 * Where a panel's data comes from. Every value that decides what to load is a string or a boolean, also within `source`
 * and `market`. These values stay equal when the list of connections is loaded again, so the panel's data isn't loaded
 * again.
 */
export interface PanelSource {
  source: ChartSourceState;
  market: ChartMarketState;
  /** True if any account or exchange is connected, or if the chart's own account is reconnecting. */
  hasBroker: boolean;
  /** True once it is certain that no connected account has the symbol. */
  lacksSource: boolean;
  brokerConnId: string | null;
  /** True if this account is connected through a bridge on another computer. */
  isElsewhere: boolean;
  cryptoBound: boolean;
  /** True if the terminal can load candles from the exchange. Only Bitget is supported. */
  cryptoSupported: boolean;
  crypto: ChartCrypto;
  dataIdentity: string;
}

export function usePanelSource(panelId: string, symbol: string): PanelSource {
  const source = useChartSource(panelId, symbol);
  const connections = useConnections();
  const isAnyConnected = BrokerStore(({ connections }) => connections.some(({ state }) => state === "connected"));
  const lacksSource = useAccountsKnown() === "known" && source.marketFallbackBlocked;
  const { kind, connectionId } = source.chartSource;
  const cryptoBound = kind === "crypto";
  const brokerConnId = kind === "broker" ? connectionId : null;

  const account = useAccountKey(brokerConnId);
  const connection = cryptoConnectionById(cryptoBound, source.viewConnectionId, connections);
  const connected = connection?.state === "connected";
  const market = useChartMarket(panelId, connection?.id ?? null, connected || source.isReconnecting);
  const exchangeId = connection && exchangeOfConnection(connection.id);
  const pair = exchangeId ? toExchangeSymbol(symbol, exchangeId) : null;
  const exchangeName = connection?.broker || exchangeId || "Krypto";
  const tier = connection?.tier ?? null;
  const crypto = useMemo(
    () => ({ connected, exchangeId, exchangeName, pair, tier }),
    [connected, exchangeId, exchangeName, pair, tier],
  );
  return {
    source,
    market,
    hasBroker: isAnyConnected || source.isReconnecting,
    lacksSource,
    brokerConnId,
    isElsewhere: connections.some(({ id, local }) => id === brokerConnId && !local),
    cryptoBound,
    cryptoSupported: exchangeId !== null && isBitgetExchange(exchangeId),
    crypto,
    dataIdentity: cryptoBound ? market.identity : JSON.stringify(["chart", account, source.viewSymbol]),
  };
}

export function cryptoConnectionById(
  cryptoBound: boolean,
  connectionId: string | null,
  connections: readonly Connection[],
): Connection | null {
  const connection = cryptoBound && connections.find(({ id }) => id === connectionId);
  return connection && connection.platform === "crypto" ? connection : null;
}

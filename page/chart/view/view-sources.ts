import { isBitgetExchange } from "../../feeds/catalogue";
import { useBrokerSymbolLists } from "../../feeds/chart-data/broker-symbol-lists-store";
import { brokerSymbolStatus } from "../../feeds/chart-data/broker-symbols";
import { BrokerStore, useConnections } from "../../state/accounts/broker-store";
import { exchangeOfConnection } from "../../state/accounts/symbols/crypto-catalogue";
import { isLent } from "../../state/server/history-upload";
import type { Connection } from "../../state/types";

/** The connections that list a symbol for certain. */
export function useViewSources(symbol: string): Connection[] {
  const lists = useBrokerSymbolLists();
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  return useConnections().filter(
    (connection) => brokerSymbolStatus(connection, symbol, lists, symbolsByConnection).status === "ja",
  );
}

/** Of an exchange only Bitget's candles can be had, and of an account elsewhere those that are lent. */
export const hasCandles = ({ id, platform, local }: Connection, timeframe: string): boolean =>
  platform === "crypto" ? isBitgetExchange(exchangeOfConnection(id) ?? "") : local || isLent(timeframe);

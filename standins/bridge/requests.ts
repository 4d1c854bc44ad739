import type { MtTradeCommand } from "../../src/page-api/types";
import type { MtAccounts } from "./accounts";

type Params = Record<string, unknown>;

const DEFAULT_DEALS_DAYS = 30;
const MAX_BARS = 5_000;

/**
 * Executes a MetaTrader request from the main process and returns the result. A thrown error becomes an error answer.
 */
export function answerRequest(accounts: MtAccounts, method: string, params: Params): unknown {
  const id = String(params.connection_id ?? "");
  const symbol = String(params.symbol ?? "");
  // The bridge on this computer doesn't know the accounts on other computers.
  if (accounts.remoteIds().includes(id)) throw new Error("connection not found");
  const number = (name: string, fallback: number) => {
    const value = params[name];
    return typeof value === "number" && Number.isFinite(value) ? value : fallback;
  };
  switch (method) {
    case "scan":
      return accounts.scan();
    case "connect":
      accounts.connect(String(params.platform), String(params.terminal_path), String(params.label));
      return null;
    case "disconnect":
      accounts.setState(id, "stopped");
      return null;
    case "reconnect":
      accounts.setState(id, "connected");
      return null;
    case "remove":
      accounts.remove(id);
      return null;
    case "symbols":
      return { symbols: accounts.symbols(id), truncated: false };
    case "history": {
      const count = Math.min(MAX_BARS, Math.max(1, number("count", 500)));
      const fromPos = Math.max(0, number("from_pos", 0));
      return { bars: accounts.history(id, symbol, String(params.timeframe), count, fromPos) };
    }
    case "history_deals":
      return { deals: accounts.deals(id, number("days", DEFAULT_DEALS_DAYS)), truncated: false };
    case "trade": {
      const { success, message, error } = accounts.trade(params as unknown as MtTradeCommand);
      return { success, message, error };
    }
    case "tick": {
      const { bid, ask } = accounts.quote(id, symbol);
      return { bid, ask };
    }
    case "calc_margin":
      return { margin: accounts.margin(id, symbol, number("volume", 0), params.action === "sell" ? "sell" : "buy") };
    default:
      throw new Error(`unknown method: ${method}`);
  }
}

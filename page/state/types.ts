/** Types that many folders of the page share. */

/** A MetaTrader account or an exchange that the terminal can trade on. */
export interface Connection {
  /** An exchange's id is "crypto-" and the name of the exchange. */
  id: string;
  /** "mt4", "mt5", "crypto", or another name that the bridge program sends. */
  platform: string;
  label: string;
  broker: string;
  /** "connected", "connecting", "unavailable", or another state that the local bridge program sends. */
  state: string;
  enabled: boolean;
  /** False for a MetaTrader account whose bridge program runs on another computer. Its orders go through the server. */
  local: boolean;
  tier?: "verified" | "community";
  /** Whether the server still lists this account, or why that isn't known. Never set for local MetaTrader accounts. */
  verfuegbarkeitGrund?: AvailabilityReason;
}

export type AvailabilityReason = "frisch" | "nicht_in_liste" | "auth" | "malformed" | "poll_fehler";

/** The account that a symbol is traded on. */
export interface SymbolBinding {
  connectionId: string;
  broker: string;
  platform: string;
}

/** An account that can take orders now, because it is connected and enabled. */
export interface TradeTarget extends SymbolBinding {
  local: boolean;
}

/** A tradable symbol as the bridge program describes it. Some bridge programs leave out the optional fields. */
export interface BrokerSymbol {
  name: string;
  description: string;
  /** The category path. Its parts are separated by "/" or "\". */
  path: string;
  /** The number of decimals of a price. Null if only the symbol's name is known. */
  digits: number | null;
  spread: number;
  /** The broker's code for the orders that it allows. 4 allows all orders. The terminal doesn't check this code. */
  trade_mode: number;
  base: string;
  profit: string;
  visible: boolean;
  point?: number;
  volume_min?: number;
  volume_step?: number;
  volume_max?: number;
  stops_level?: number;
  /** What one lot gains or loses per tick, in the account's currency, at the exchange rate when the symbol was read. */
  trade_tick_value?: number;
  trade_tick_size?: number;
}

export interface Candle {
  /** The start of the candle in seconds, by the clock of the account that sent it. Exchanges use UTC. */
  time: number;
  open: number;
  high: number;
  low: number;
  close: number;
  volume?: number;
}

export type ColourGroup = "blue" | "green" | "red" | "yellow";
export type LinkGroup = ColourGroup | "none";

/** A deal as the bridge program describes it: a trade that opens or closes a position, or a deposit or withdrawal. */
export type MtDeal = Record<string, unknown>;

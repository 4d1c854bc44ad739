/** Records that many rooms of the page share. */

/** One account or exchange the terminal can trade on. */
export interface Connection {
  /** "crypto-<exchange>" for exchanges. */
  id: string;
  /** "mt4", "mt5", "crypto", or what the bridge names. */
  platform: string;
  label: string;
  broker: string;
  /** "connected", "connecting", "unavailable", or the state of the local bridge's connection as it is. */
  state: string;
  enabled: boolean;
  /** False only for MetaTrader accounts whose bridge runs elsewhere: their orders go through the server. */
  local: boolean;
  tier?: "verified" | "community";
  /** Set on server entries only. */
  verfuegbarkeitGrund?: AvailabilityReason;
}

export type AvailabilityReason = "frisch" | "nicht_in_liste" | "auth" | "malformed" | "poll_fehler";

/** The connection a symbol is traded on. */
export interface SymbolBinding {
  connectionId: string;
  broker: string;
  platform: string;
}

/** Where an order goes: a connection that is connected and enabled. */
export interface TradeTarget extends SymbolBinding {
  local: boolean;
}

/** A tradable symbol as the bridge describes it; bridges differ in what they add. */
export interface BrokerSymbol {
  name: string;
  description: string;
  /** Category path, split by "/" or "\". */
  path: string;
  /** Null where only the symbol's name is known. */
  digits: number | null;
  spread: number;
  /** 4 is full trading. */
  trade_mode: number;
  base: string;
  profit: string;
  visible: boolean;
  point?: number;
  volume_min?: number;
  volume_step?: number;
  volume_max?: number;
  stops_level?: number;
  /** What one lot wins or loses by a move of one tick size, in the account's currency and at the rate of its reading. */
  trade_tick_value?: number;
  trade_tick_size?: number;
}

export interface Candle {
  /** Seconds, start of the bar, UTC. */
  time: number;
  open: number;
  high: number;
  low: number;
  close: number;
  volume?: number;
}

export type ColourGroup = "blue" | "green" | "red" | "yellow";
export type LinkGroup = ColourGroup | "none";

/** A closed deal as the bridge describes it. */
export type MtDeal = Record<string, unknown>;

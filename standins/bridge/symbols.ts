import type { Instrument, Market, MarketQuote } from "../types";

/** A symbol as the bridge reports it, with the broker's name for it. */
export interface BrokerSymbol {
  name: string;
  description: string;
  path: string;
  digits: number;
  point: number;
  spread: number;
  /** 4 means that trading isn't restricted. */
  trade_mode: number;
  base: string;
  profit: string;
  visible: boolean;
  /** The smallest distance between a stop and the current price, in points. */
  stops_level: number;
  volume_min: number;
  volume_step: number;
  volume_max: number;
}

/** A symbol with the data that the account needs for its calculations. */
export interface SymbolSource {
  symbol: BrokerSymbol;
  contractSize: number;
  /** The smallest price change. Some symbols change in steps of several points, but the bridge doesn't report this. */
  priceStep: number;
  /** The instrument whose price this symbol follows, and the factor between the two prices. */
  instrument: string;
  factor: number;
}

export interface SymbolList {
  all(): BrokerSymbol[];
  get(name: string): SymbolSource | undefined;
  quote(source: SymbolSource, at?: number): MarketQuote;
}

export interface SymbolListOptions {
  /** A text after every symbol name, as some brokers add it. */
  suffix?: string;
  /** The minimum number of symbols. If there are fewer, simulated shares are added. */
  count?: number;
}

const GROUPS = {
  forex: "Forex",
  metal: "Metals",
  index: "Indices",
  share: "Shares",
  energy: "Energies",
  crypto: "Crypto",
};
const LEAST_VOLUMES = { forex: 0.01, metal: 0.01, index: 0.1, share: 1, energy: 0.01, crypto: 0.01 };
/** The price steps that are larger than one point. */
const COARSE_STEPS: Record<string, number> = { NAS100: 0.25 };
const SHARE_LEADER = "SPX500";

export function createSymbolList(market: Market, { suffix = "", count = 0 }: SymbolListOptions): SymbolList {
  const sources = new Map<string, SymbolSource>();
  const add = (source: SymbolSource) => sources.set(source.symbol.name, source);
  for (const instrument of market.instruments) add(sourceOf(market, instrument, suffix));
  for (let number = 1; sources.size < count; number++) add(shareOf(number));

  return {
    all: () => [...sources.values()].map(({ symbol }) => symbol),
    get: (name) => sources.get(name),
    quote({ instrument, factor, symbol, priceStep }, at) {
      const quote = market.quote(instrument, at) ?? { bid: 0, ask: 0, last: 0, time: 0 };
      if (factor === 1 && priceStep === symbol.point) return quote;
      const price = (value: number) => roundTo(Math.round((value * factor) / priceStep) * priceStep, symbol.digits);
      const bid = price(quote.bid);
      return { ...quote, bid, ask: Math.max(price(quote.ask), roundTo(bid + priceStep, symbol.digits)), last: bid };
    },
  };
}

function sourceOf(market: Market, instrument: Instrument, suffix: string): SymbolSource {
  const { name, description, kind, digits, point, contractSize, quoteCurrency } = instrument;
  const isForex = kind === "forex";
  const symbol: BrokerSymbol = {
    name: name + suffix,
    description,
    path: `${GROUPS[kind]}\\${isForex && !name.includes("USD") ? "Crosses" : "Majors"}\\${name}${suffix}`,
    digits,
    point,
    // Use a getter, because the first price of each symbol takes long to calculate, and most callers don't read the
    // spread.
    get spread() {
      const quote = market.quote(name);
      return quote ? Math.round((quote.ask - quote.bid) / point) : 0;
    },
    trade_mode: 4,
    base: isForex ? name.slice(0, 3) : quoteCurrency,
    profit: quoteCurrency,
    visible: true,
    stops_level: isForex ? 10 : 0,
    volume_min: LEAST_VOLUMES[kind],
    volume_step: LEAST_VOLUMES[kind],
    volume_max: kind === "share" ? 10_000 : isForex ? 100 : 50,
  };
  return { symbol, contractSize, priceStep: COARSE_STEPS[name] ?? point, instrument: name, factor: 1 };
}

function shareOf(number: number): SymbolSource {
  const name = `SH${String(number).padStart(4, "0")}.X`;
  const symbol: BrokerSymbol = {
    name,
    description: `Share ${number}`,
    path: `Shares\\Sector ${(number % 11) + 1}\\${name}`,
    digits: 2,
    point: 0.01,
    spread: 2,
    trade_mode: 4,
    base: "USD",
    profit: "USD",
    visible: number <= 20,
    stops_level: 0,
    volume_min: 1,
    volume_step: 1,
    volume_max: 10_000,
  };
  const { point: priceStep } = symbol;
  return { symbol, contractSize: 1, priceStep, instrument: SHARE_LEADER, factor: 0.002 + (number % 97) / 1_000 };
}

export function roundTo(value: number, digits: number): number {
  const scale = 10 ** digits;
  return Math.round(value * scale) / scale;
}

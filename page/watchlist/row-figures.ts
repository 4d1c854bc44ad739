import type { Quote } from "../feeds/rest/quotes";

export type QuoteSource = Quote["source"] | "loading" | "broker";

/** The prices and other figures in a row of the watchlist. */
export interface RowFigures {
  /** 0 while no price is known. */
  bid: number;
  ask: number;
  source: QuoteSource;
  /** When the last price arrived, in ms by `steadyNow`. 0 if no price has arrived. */
  at: number;
  /** True if no source has confirmed the price for a while. */
  isOld: boolean;
  /** True if the market is closed. */
  rests: boolean;
  open: DayOpen | null;
}

export interface DayOpen {
  price: number;
  /**
   * The id of the row's account when the price was loaded. If the row gets another account, the price is loaded again,
   * because that account's day may begin at another hour.
   */
  from: string;
}

export interface RowQuote extends Pick<RowFigures, "bid" | "ask" | "source"> {
  symbol: string;
  at: number;
  /** True if the price must be shown as old, because its age is unknown. */
  isOld?: boolean;
  rests?: boolean;
}

export type FiguresBySymbol = ReadonlyMap<string, RowFigures>;

export const NO_FIGURES: RowFigures = {
  bid: 0,
  ask: 0,
  source: "loading",
  at: 0,
  isOld: false,
  rests: false,
  open: null,
};

const BROKER_QUOTE_STALE_MS = 30_000;
const MARKET_QUOTE_STALE_MS = 20_000;

export const isLive = ({ bid, source }: Pick<RowFigures, "bid" | "source">): boolean =>
  bid > 0 && source !== "sample" && source !== "none";

export function withQuotes(rows: FiguresBySymbol, quotes: readonly RowQuote[]): FiguresBySymbol {
  const next = new Map(rows);
  for (const { symbol, bid, ask, source, at, isOld = false, rests = false } of quotes) {
    const last = next.get(symbol) ?? NO_FIGURES;
    if (isLive({ bid, source })) next.set(symbol, { ...last, bid, ask, source, at, isOld, rests });
    // One answer without a price can be a short failure, so keep the last price until it is outdated.
    else if (!isLive(last) || last.isOld) next.set(symbol, { ...last, bid: 0, ask: 0, source: "none" });
  }
  return next;
}

/** Returns all rows, and marks those with an outdated price as old. Returns the same map if no price has become old. */
export function withAges(rows: FiguresBySymbol, now: number): FiguresBySymbol {
  const aged = [...rows].filter(
    ([, figures]) => !figures.isOld && isLive(figures) && now - figures.at > patience(figures),
  );
  return aged.length === 0
    ? rows
    : new Map([...rows, ...aged.map(([symbol, row]) => [symbol, { ...row, isOld: true }] as const)]);
}

const patience = ({ source }: RowFigures) => (source === "broker" ? BROKER_QUOTE_STALE_MS : MARKET_QUOTE_STALE_MS);

/** Returns the change since the day's opening price, in percent. */
export function dayChange(figures: RowFigures): number | null {
  const { bid, open } = figures;
  return open && isLive(figures) ? ((bid - open.price) / open.price) * 100 : null;
}

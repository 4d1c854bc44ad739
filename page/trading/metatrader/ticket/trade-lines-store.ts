import { shallow } from "zustand/shallow";
import { createStore } from "../../../state/storage/create-store";

export type TradeDirection = "long" | "short";

/** The guide lines of a risk-sized order on the chart: a stop-loss for each side, and the resulting take-profit. */
export interface TradeLines {
  shown: boolean;
  longSl: number | null;
  shortSl: number | null;
  tp: number | null;
  direction: TradeDirection;
}

interface TradeLinesState {
  /** By symbol, as the panels show it. */
  lines: Readonly<Record<string, TradeLines>>;
  show(symbol: string, lines: Pick<TradeLines, "longSl" | "shortSl" | "direction">): void;
  setLongSl(symbol: string, price: number): void;
  setShortSl(symbol: string, price: number): void;
  setTp(symbol: string, price: number | null): void;
  setDirection(symbol: string, direction: TradeDirection): void;
  /** That side has no stop-loss any more. */
  clearSide(symbol: string, side: TradeDirection): void;
  hide(symbol: string): void;
}

export const TRADE_LINES_DEFAULT: TradeLines = Object.freeze({
  shown: false,
  longSl: null,
  shortSl: null,
  tp: null,
  direction: "long",
});

export const TradeLinesStore = createStore<TradeLinesState>((set) => {
  const change = (symbol: string, patch: Partial<TradeLines>) =>
    set((state) => {
      const lines = tradeLinesOf(state, symbol);
      const next = { ...lines, ...patch };
      return shallow(lines, next) ? state : { lines: { ...state.lines, [symbol]: next } };
    });
  return {
    lines: {},
    show: (symbol, { longSl, shortSl, direction }) => change(symbol, { longSl, shortSl, direction, shown: true }),
    setLongSl: (symbol, longSl) => change(symbol, { longSl }),
    setShortSl: (symbol, shortSl) => change(symbol, { shortSl }),
    setTp: (symbol, tp) => change(symbol, { tp }),
    setDirection: (symbol, direction) => change(symbol, { direction }),
    clearSide: (symbol, side) => change(symbol, side === "long" ? { longSl: null } : { shortSl: null }),
    hide: (symbol) => change(symbol, TRADE_LINES_DEFAULT),
  };
});

export const tradeLinesOf = ({ lines }: Pick<TradeLinesState, "lines">, symbol: string): TradeLines =>
  (Object.hasOwn(lines, symbol) && lines[symbol]) || TRADE_LINES_DEFAULT;

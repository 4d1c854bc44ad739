import type { MtPosition } from "../../../state/accounts/mt-position";
import { pipSize, usualLotUnits } from "../../../state/accounts/symbols/symbol-maths";
import { positiveOrNull } from "../../../state/numbers";
import type { BrokerSymbol } from "../../../state/types";

/** What one lot wins or loses when the price moves by 1.0, in the account's currency. */
export interface PriceMoveValue {
  perLot: number;
  from: "broker" | "position" | "contract";
}

export interface PriceMoveFacts {
  symbol: string;
  record: Pick<BrokerSymbol, "trade_tick_value" | "trade_tick_size"> | null;
  /** The account's own. */
  positions: readonly MtPosition[];
  /** Null until it was read, or when the account's quotes don't tell it. */
  contract: ContractFacts | null;
}

export interface ContractFacts {
  /** The account's currency for one unit of the currency that the symbol is quoted in. */
  rate: number;
  price: number | null;
  /** Of one lot. */
  margin: number | null;
}

/** The first source that can tell; null when none does, and then nothing may be sized by money. */
export function priceMoveValue({ symbol, record, positions, contract }: PriceMoveFacts): PriceMoveValue | null {
  const told = (from: PriceMoveValue["from"], perLot: number | null) => (perLot === null ? null : { perLot, from });
  return (
    told("broker", toldByBroker(record)) ??
    told("position", toldByPositions(symbol, positions)) ??
    told("contract", contract && toldByContract(symbol, contract))
  );
}

/** Money per lot and pip. */
export const pipValuePerLot = (symbol: string, { perLot }: PriceMoveValue): number => perLot * pipSize(symbol);

const NOTICEABLE = 0.01;
const SOURCES: readonly PriceMoveValue["from"][] = ["broker", "position", "contract"];

/**
 * Exchange rates move with every tick, and the lots on the screen must not: a value stays until it is off by a percent.
 * What a position told holds after its end, too.
 */
export function steadyMoveValue(
  last: PriceMoveValue | null | undefined,
  next: PriceMoveValue | null,
): PriceMoveValue | null {
  if (!last) return next;
  if (!next || SOURCES.indexOf(next.from) > SOURCES.indexOf(last.from)) return last;
  return Math.abs(next.perLot / last.perLot - 1) < NOTICEABLE && next.from === last.from ? last : next;
}

function toldByBroker(record: PriceMoveFacts["record"]): number | null {
  const value = positiveOrNull(record?.trade_tick_value);
  const size = positiveOrNull(record?.trade_tick_size);
  return value && size && value / size;
}

/** Smaller moves and profits are mostly rounding. */
const LEAST_MOVE = 0.0005;
const LEAST_PROFIT = 1;
/** Yen have no cents. */
const LEAST_WHOLE_PROFIT = 100;

function toldByPositions(symbol: string, positions: readonly MtPosition[]): number | null {
  let most = LEAST_PROFIT;
  let perLot: number | null = null;
  for (const { symbol: held, type, volume, openPrice, currentPrice, profit } of positions) {
    if (held !== symbol || !volume || !openPrice || !currentPrice || !profit || Math.abs(profit) < most) continue;
    const move = type === "sell" ? openPrice - currentPrice : currentPrice - openPrice;
    const value = profit / move / volume;
    if (Number.isInteger(profit) && Math.abs(profit) < LEAST_WHOLE_PROFIT) continue;
    if (Math.abs(move) < LEAST_MOVE * openPrice || !(value > 0)) continue;
    most = Math.abs(profit);
    perLot = value;
  }
  return perLot;
}

function toldByContract(symbol: string, { rate, price, margin }: ContractFacts): number | null {
  const units = usualLotUnits(symbol);
  if (units === null) return null;
  const perLot = units * rate;
  // No broker wants more margin than the whole lot is worth: this one's lot is larger than the usual one.
  return margin !== null && price !== null && margin > perLot * price * 1.05 ? null : perLot;
}

import type { UsualLot } from "../../../state/accounts/symbols/instrument";
import { positiveOrNull } from "../../../state/numbers";
import type { BrokerSymbol } from "../../../state/types";

/** How much one lot wins or loses, in the account's currency, when the price moves by 1.0. */
export interface PriceMoveValue {
  perLot: number;
  from: "broker" | "trades" | "contract";
}

export interface PriceMoveFacts {
  record: Pick<BrokerSymbol, "trade_tick_value" | "trade_tick_size"> | null;
  /**
   * How much one lot wins or loses, in the account's currency, when the price moves by 1.0. Calculated from the
   * account's own trades. Null if that isn't possible.
   */
  shown: number | null;
  /**
   * The data for estimating the value of a price move from the usual size of a lot. Null until the data is loaded, or
   * if the account's quotes don't contain the exchange rate to the account's currency.
   */
  contract: ContractFacts | null;
}

export interface ContractFacts {
  lot: UsualLot;
  /** The exchange rate from `lot.currency`, the currency of the symbol's prices, to the account's currency. */
  rate: number;
  price: number | null;
  /** The margin for one lot, in the account's currency. Null if unknown. */
  margin: number | null;
}

/**
 * Returns how much one lot wins or loses when the price moves by 1.0, from the first source that knows it. Returns null
 * if no source knows it. Then the lots of an order can't be calculated from an amount of money.
 */
export function priceMoveValue({ record, shown, contract }: PriceMoveFacts): PriceMoveValue | null {
  const told = (from: PriceMoveValue["from"], perLot: number | null) => (perLot === null ? null : { perLot, from });
  return (
    told("broker", toldByBroker(record)) ??
    told("trades", shown) ??
    told("contract", contract && toldByContract(contract))
  );
}

const NOTICEABLE = 0.01;
const SOURCES: readonly PriceMoveValue["from"][] = ["broker", "trades", "contract"];

/**
 * Keeps the last value until the next one differs by 1 % or comes from a better source, so that the shown lots don't
 * change with every tick. A value from a worse source is ignored.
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

function toldByContract({ lot, rate, price, margin }: ContractFacts): number | null {
  const perLot = lot.units * rate;
  // A margin above the lot's value means that the broker's lot is larger than usual, so its value is unknown.
  return margin !== null && price !== null && margin > perLot * price * 1.05 ? null : perLot;
}

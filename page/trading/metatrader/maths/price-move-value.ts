import type { UsualLot } from "../../../state/accounts/symbols/instrument";
import { positiveOrNull } from "../../../state/numbers";
import type { BrokerSymbol } from "../../../state/types";

/** What one lot wins or loses when the price moves by 1.0, in the account's currency. */
export interface PriceMoveValue {
  perLot: number;
  from: "broker" | "trades" | "contract";
}

export interface PriceMoveFacts {
  record: Pick<BrokerSymbol, "trade_tick_value" | "trade_tick_size"> | null;
  /** As the account's own trades have shown it. */
  shown: number | null;
  /** Null until it was read, or when the account's quotes don't tell it. */
  contract: ContractFacts | null;
}

export interface ContractFacts {
  lot: UsualLot;
  /** The account's currency for one unit of the lot's. */
  rate: number;
  price: number | null;
  /** Of one lot. */
  margin: number | null;
}

/** The first source that can tell; null when none does, and then nothing may be sized by money. */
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

/** Exchange rates move with every tick, and the lots on the screen must not: a value stays until it is off by a percent. */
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
  // No broker wants more margin than the whole lot is worth: this one's lot is larger than the usual one.
  return margin !== null && price !== null && margin > perLot * price * 1.05 ? null : perLot;
}

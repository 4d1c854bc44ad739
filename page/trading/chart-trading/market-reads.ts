import { endOfAll } from "../../state/end-of-all";
import type { CryptoMeta, CryptoSymbolRule } from "../../state/server/crypto-types";
import type { Known } from "../../state/use-answer";
import {
  type ChartOrderLine,
  type ChartPlanLine,
  parseFuturesLimitOrderLines,
  parsePlanOrderLines,
} from "../crypto/orders/order-lines";
import { ruleOf } from "../crypto/pair/kept-rules";
import type { PairFact } from "../crypto/pair/known";
import { openOrders, ordersOf, pairTerms, planOrders } from "../crypto/pair/pair-facts";
import { type ChartTradeAccount, tradeAccount } from "./margin";

export interface ChartMarket {
  /**
   * The exchange's last known rules for orders of the pair, such as the price and size steps. Null if they were never
   * read.
   */
  rule: CryptoSymbolRule | null;
  account: ChartTradeAccount | null;
  /** When the account was requested, by `steadyNow`. */
  accountAt: number | null;
  /** The last known orders. */
  orders: readonly ChartOrderLine[];
  plans: readonly ChartPlanLine[];
  /** The state of `orders`. Orders can be moved only while this is "ok", but they can always be cancelled. */
  bestand: "laden" | "ok" | "fehler";
  /** True if the stop orders (`plans`) couldn't be read. Then an empty list doesn't mean that there are none. */
  isPlansUnknown: boolean;
}

export const UNKNOWN_MARKET: ChartMarket = {
  rule: null,
  account: null,
  accountAt: null,
  orders: [],
  plans: [],
  bestand: "laden",
  isPlansUnknown: false,
};

/**
 * Calls `tell` with each part of the pair's data as soon as that part is known, and again whenever it changes. Returns
 * a function to unsubscribe.
 */
export function followMarket(exchange: string, pair: string, tell: (part: Partial<ChartMarket>) => void): () => void {
  const place = placeOf(exchange, pair);
  const follow = <T>(fact: PairFact<T>, read: (known: Known<T>) => Partial<ChartMarket>) =>
    fact.subscribe(place, (known) => tell(read(known)));
  const ruleNow = () => ({ rule: ruleOf(exchange, pair, "futures") });
  tell(ruleNow());
  return endOfAll([
    follow(pairTerms, (known) => ({ ...ruleNow(), ...accountNow(known) })),
    follow(openOrders, ({ value, fault }) => {
      const orders = ordersOf(value, exchange);
      const bestand = orders && fault === null ? "ok" : "fehler";
      return { orders: parseFuturesLimitOrderLines(orders ?? [], pair), bestand };
    }),
    follow(planOrders, ({ value, fault }) => ({
      plans: parsePlanOrderLines(value ?? [], pair),
      isPlansUnknown: fault !== null,
    })),
  ]);
}

export function refreshMarket(exchange: string, pair: string): void {
  for (const fact of [pairTerms, openOrders, planOrders]) fact.refresh(placeOf(exchange, pair));
}

const placeOf = (exchange: string, symbol: string) => ({ exchange, market: "futures", symbol }) as const;

/** Returns no account if the last read failed, so that no position can be opened with old data. */
function accountNow({ value, askedAt, fault }: Known<CryptoMeta>): Partial<ChartMarket> {
  const futures = (fault === null && value?.futures) || null;
  return { account: futures && tradeAccount(futures), accountAt: futures && askedAt };
}

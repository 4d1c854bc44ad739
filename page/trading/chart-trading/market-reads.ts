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
  /** As it was read last; null when it never was. */
  rule: CryptoSymbolRule | null;
  account: ChartTradeAccount | null;
  /** When the account was asked for, by the steady clock. */
  accountAt: number | null;
  /** As they were told last. */
  orders: readonly ChartOrderLine[];
  plans: readonly ChartPlanLine[];
  /** Of the orders: they can be moved only while it is "ok", and cancelled always. */
  bestand: "laden" | "ok" | "fehler";
  /** The same of the orders that wait for their price: that none is shown doesn't mean that there is none. */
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

/** Tells all that the chart must know of its pair, part by part; nothing before an answer. */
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

/** An account that can't be read opens nothing. */
function accountNow({ value, askedAt, fault }: Known<CryptoMeta>): Partial<ChartMarket> {
  const futures = (fault === null && value?.futures) || null;
  return { account: futures && tradeAccount(futures), accountAt: futures && askedAt };
}

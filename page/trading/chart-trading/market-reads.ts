import { isRecord } from "../../../src/page-api/is-record";
import { soonOrFailed, statusOf } from "../../state/server/api-client";
import { cryptoTradeApi } from "../../state/server/crypto-routes";
import type { CryptoSymbolRule } from "../../state/server/crypto-types";
import { steadyNow } from "../../state/steady-clock";
import { type ChartTradeAccount, tradeAccount } from "./margin";
import {
  type ChartOrderLine,
  type ChartPlanLine,
  parseFuturesLimitOrderLines,
  parsePlanOrderLines,
} from "./order-lines";

export interface ChartMarket {
  /** Null while unknown. */
  rule: CryptoSymbolRule | null;
  account: ChartTradeAccount | null;
  /** When the account was asked for, by the steady clock. */
  accountAt: number | null;
  orders: readonly ChartOrderLine[];
  plans: readonly ChartPlanLine[];
  /** Of the orders: existing ones can only be changed while they are known. */
  bestand: "laden" | "ok" | "fehler";
  /** The orders that wait for their price couldn't be read: that none is shown doesn't mean that there is none. */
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

/** All that the chart must know of its pair. What can't be read, or answers for another pair, is unknown. */
export async function readMarket(exchange: string, pair: string): Promise<ChartMarket> {
  const askedAt = steadyNow();
  const [meta, open, planned] = await Promise.all([
    orNull(cryptoTradeApi.meta(pair, "futures", exchange)),
    orNull(cryptoTradeApi.orders({ exchange, market: "futures", symbol: pair })),
    readPlans(exchange, pair),
  ]);
  const isOwn = meta?.market === "futures" && meta.symbol === pair && meta.exchange === exchange;
  const futures = isOwn && isRecord(meta.futures) ? meta.futures : null;
  const orders = listOf(open, open?.orders, exchange);
  const plans = listOf(planned, planned.plans, exchange);
  return {
    rule: isOwn && isRecord(meta.rule) ? meta.rule : null,
    account: futures && tradeAccount(futures),
    accountAt: futures && askedAt,
    orders: orders ? parseFuturesLimitOrderLines(orders, pair) : [],
    plans: plans ? parsePlanOrderLines(plans, pair) : [],
    bestand: orders ? "ok" : "fehler",
    isPlansUnknown: plans === null,
  };
}

const orNull = <T>(answer: Promise<T>): Promise<T | null> => soonOrFailed(answer).catch(() => null);

/** An exchange that takes no such orders refuses, and has none: that isn't unknown. */
async function readPlans(exchange: string, symbol: string): ReturnType<typeof cryptoTradeApi.planOrders> {
  return soonOrFailed(cryptoTradeApi.planOrders({ exchange, symbol })).catch((error) => {
    const status = statusOf(error) ?? 0;
    const isAway = status === 0 || status === 429 || (status >= 500 && status !== 501);
    return { ok: !isAway, exchange, plans: [] };
  });
}

/** Null for a list that tells nothing of this exchange. */
function listOf<T>(
  answer: { ok: boolean; exchange?: string } | null,
  list: T[] | undefined,
  exchange: string,
): T[] | null {
  const isOwn = answer?.ok === true && (answer.exchange ?? exchange) === exchange;
  return isOwn && Array.isArray(list) ? list : null;
}

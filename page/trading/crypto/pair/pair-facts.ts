import { isRecord } from "../../../../src/page-api/is-record";
import { refusalOf } from "../../../../src/page-api/refusal";
import { withNumbers } from "../../../feeds/numbers";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi, unlessRefused } from "../../../state/server/crypto-routes";
import type {
  CryptoHoldingsAnswer,
  CryptoMeta,
  CryptoOpenOrder,
  CryptoPlanOrder,
  SpotFill,
} from "../../../state/server/crypto-types";
import { type Known, UNKNOWN, useReports } from "../../../state/use-answer";
import { tradeErrorKeyOf } from "../trade-errors";
import { isRule, keepRule, keepUnlisted } from "./kept-rules";
import { keyOf, type PairFact, type PairPlace, pairFact } from "./known";

/** The exchange's rules for a pair. For futures, also the account's leverage and free margin. */
export const pairTerms = pairFact({
  about: "terms",
  ask: ({ exchange, market, symbol = "" }) => readMeta(exchange, symbol, market),
  // On the spot market, the answer contains only the pair's rules, which rarely change. So they needn't be requested
  // again soon, unless trading in the pair is suspended: trading can resume at any time.
  isLasting: ({ market, rule }) => market === "spot" && rule.online === true,
});

/** The exchange's answer to a request for the open orders. It is unchecked, so each view must check it. */
export const openOrders = pairFact<unknown>({
  about: "orders",
  ask: (place) => unlessRefused(cryptoTradeApi.orders(place)).then(withOrderNumbers),
  restsHidden: true,
});

/** Converts the orders' amounts and times to numbers, because the server may also send them as strings. */
function withOrderNumbers(answer: unknown): unknown {
  if (!isRecord(answer) || !Array.isArray(answer.orders)) return answer;
  const orders = answer.orders.map((order: unknown) =>
    isRecord(order) ? withNumbers(order, ["price", "size", "filledSize", "createdAt"]) : order,
  );
  return { ...answer, orders };
}

/** Returns null if the answer is invalid or from another exchange. Accepts an answer that names no exchange. */
export function ordersOf(answer: unknown, exchange: string): CryptoOpenOrder[] | null {
  if (!isRecord(answer) || answer.ok !== true || (answer.exchange ?? exchange) !== exchange) return null;
  return Array.isArray(answer.orders) ? answer.orders : null;
}

/** Requests the current open orders once, without a subscription. */
export const readOrders = (place: PairPlace): Promise<CryptoOpenOrder[] | null> =>
  soonOrFailed(cryptoTradeApi.orders(place)).then((answer) => ordersOf(answer, place.exchange));

/** The futures orders that wait until the price reaches their trigger. */
export const planOrders = pairFact({
  about: "orders",
  ask: ({ exchange, symbol = "" }) => readPlanOrders(exchange, symbol),
  restsHidden: true,
});

/** The user's purchases and sales of a pair on the spot market. */
export const spotFills = pairFact({
  about: "positions",
  ask: ({ exchange, symbol = "" }) => readFills(exchange, symbol),
  restsHidden: true,
});

/** Subscribes to a pair's data while the component is shown. If `place` is null, nothing is requested. */
export const useKnown = <T>(fact: PairFact<T>, place: PairPlace | null): Known<T> =>
  useReports<Known<T>>(place?.exchange ? keyOf(place) : null, UNKNOWN, (tell) =>
    place ? fact.subscribe(place, tell) : undefined,
  );

/**
 * Requests the pair's current trading rules (such as the price steps) and the account data once, without a
 * subscription. Stores the rules, so that they are known even if a later request fails.
 */
export async function readMeta(exchange: string, pair: string, market: PairPlace["market"]): Promise<CryptoMeta> {
  const meta: unknown = await soonOrFailed(unlessRefused(cryptoTradeApi.meta(pair, market, exchange))).catch(
    (error: unknown) => {
      if (tradeErrorKeyOf(error) === "symbolNotTradeable") keepUnlisted(exchange, pair, market);
      throw error;
    },
  );
  const told = isRecord(meta) ? withMetaNumbers(meta as unknown as CryptoMeta) : null;
  const isOwn = told?.market === market && told.symbol === pair && (told.exchange ?? exchange) === exchange;
  if (!isOwn || !isRule(told.rule)) throw new Error("the pair's rules can't be read");
  keepRule(exchange, pair, market, told.rule);
  return told;
}

/** Converts the rules and the account data to numbers, because the server may also send them as strings. */
function withMetaNumbers(meta: CryptoMeta): CryptoMeta {
  const { rule, futures } = meta;
  return {
    ...meta,
    ...(isRecord(rule) && { rule: withNumbers(rule, RULE_NUMBERS) }),
    ...(isRecord(futures) && {
      futures: {
        ...withNumbers(futures, ["availableUsdt", "maxOpenUsdt", "usdtEquity", "unrealizedPL"]),
        ...(isRecord(futures.leverage) && {
          leverage: withNumbers(futures.leverage, ["long", "short", "cross"]),
        }),
      },
    }),
  };
}

const RULE_NUMBERS = [
  "pricePrecision",
  "quantityPrecision",
  "minTradeAmount",
  "minTradeUsdt",
  "maxLeverage",
  "minLeverage",
  "takerFeeRate",
  "makerFeeRate",
] as const satisfies (keyof CryptoMeta["rule"])[];

/** Returns an empty list if the exchange doesn't support trigger orders. */
async function readPlanOrders(exchange: string, symbol: string): Promise<readonly CryptoPlanOrder[]> {
  try {
    return await plansOf(exchange, symbol);
  } catch (error) {
    const { status, code } = refusalOf(error) ?? {};
    if (status === 501 || code === "trading_not_supported") return [];
    throw error;
  }
}

/** Throws if the trigger orders can't be read, because an empty list would mean that there are none. */
export async function plansOf(exchange: string, symbol: string): Promise<readonly CryptoPlanOrder[]> {
  const answer = await soonOrFailed(unlessRefused(cryptoTradeApi.planOrders({ exchange, symbol })));
  const isOwn = answer?.ok === true && (answer.exchange ?? exchange) === exchange;
  if (!isOwn || !Array.isArray(answer.plans)) throw new Error("the plans can't be read");
  return answer.plans;
}

export async function readFills(exchange: string, pair: string): Promise<CryptoHoldingsAnswer> {
  const answer: unknown = await cryptoTradeApi.holdings(pair, exchange);
  if (!isRecord(answer) || !Array.isArray(answer.fills)) throw new Error("the fills can't be read");
  const fills = (answer.fills as SpotFill[])
    .filter((fill) => isRecord(fill))
    .map((fill) => withNumbers(fill, ["price", "baseAmount", "quoteCost", "feeCost"]));
  return { ...(answer as unknown as CryptoHoldingsAnswer), fills };
}

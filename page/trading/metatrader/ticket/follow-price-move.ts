import { isCurrent } from "../../../state/accounts/account-figures";
import { accountNewsNow, followAccounts, noteMoveValue } from "../../../state/accounts/account-news";
import { bridgeDataSnapshot } from "../../../state/accounts/bridge-data";
import { loadHistoryDeals } from "../../../state/accounts/closed-deals";
import { moveValueOfDeals } from "../../../state/accounts/move-values";
import { instrumentOf, type UsualLot } from "../../../state/accounts/symbols/instrument";
import { loadSymbols } from "../../../state/accounts/symbols/symbol-lists";
import { sameMarketIn } from "../../../state/accounts/symbols/symbol-records";
import { type Poll, startPoll } from "../../../state/poll";
import { fetchMargin, fetchTick } from "../../../state/prices/tick-and-margin";
import { normalizeTicks } from "../../../state/prices/ticks-normalize";
import { connectionsOf, idOfBridgeData } from "../../../state/server/bridge-routes";
import type { BrokerSymbol } from "../../../state/types";
import { type ContractFacts, priceMoveValue, steadyMoveValue } from "../maths/price-move-value";
import { NO_TICKET_MS, type OrderPricesStore } from "./order-prices";

const RATES_EVERY_MS = 30_000;
/** How long to wait for the account's currency before `moveValue` can be reported as unknown (null). */
const CURRENCY_WITHIN_MS = 3000;
/** How many days of deals are used to calculate the value of a price move. Earlier exchange rates were different. */
const DEALS_DAYS = 30;

interface Followed {
  connectionId: string;
  symbol: string;
  record: BrokerSymbol | null;
}

/**
 * Keeps `moveValue` in the ticket's data up to date: how much one lot wins or loses when the price moves by 1.0.
 * Returns a function that ends this.
 */
export function followPriceMove(store: OrderPricesStore, { connectionId, symbol, record }: Followed): () => void {
  let shown: number | null = null;
  let currency: string | null = null;
  let contract: ContractFacts | null = null;
  let hasAskedAll = false;
  let pause: ReturnType<typeof setTimeout> | undefined;
  const tell = () => {
    if (pause !== undefined) return;
    const next = priceMoveValue({ record, shown, contract });
    if (!next && !hasAskedAll) return;
    const last = store.getState().moveValue;
    const value = steadyMoveValue(last, next);
    if (value === last) return;
    if (last !== null) return store.setState({ moveValue: value });
    // Until now, it wasn't known how much money a price move is worth, so orders had the typed lots. From now on, the
    // lots are calculated from the risk, and may be much larger. So block orders by risk for a moment: the user may be
    // about to click, and still expects the typed lots.
    store.setState({ moveValue: undefined });
    pause = setTimeout(() => {
      pause = undefined;
      tell();
    }, NO_TICKET_MS);
  };
  tell();
  if (store.getState().moveValue?.from === "broker") return () => {};

  let rates: Poll | undefined;
  const endNews = followAccounts((news) => {
    shown = news.positions.get(connectionId)?.moveValues.get(symbol) ?? null;
    const known = news.summaries.get(connectionId)?.currency ?? null;
    if (known !== currency) {
      currency = known;
      rates?.askNow();
    }
    tell();
  });
  const { lot } = instrumentOf(symbol, record);
  let readings = 0;
  rates = startPoll({
    everyMs: () => (currency === null ? CURRENCY_WITHIN_MS : RATES_EVERY_MS),
    worksOffline: true,
    ask: async () => {
      const askedIn = currency;
      if (!lot && shown === null) await learnFromDeals(connectionId, symbol);
      if (!lot || askedIn === null) return { askedIn, facts: null };
      return { askedIn, facts: await readContract(connectionId, symbol, lot, askedIn) };
    },
    take: ({ askedIn, facts }) => {
      contract = facts;
      // The account's currency may arrive only after the first request. So report the value of a price move as unknown
      // only after a request with the currency, or after the second request.
      hasAskedAll = askedIn !== null || ++readings > 1;
      tell();
    },
  });
  return () => {
    clearTimeout(pause);
    endNews();
    rates?.end();
  };
}

async function learnFromDeals(connectionId: string, symbol: string): Promise<void> {
  const { rows: deals, missing, error } = await loadHistoryDeals(connectionId, DEALS_DAYS);
  const { positions, now } = accountNewsNow();
  const { rows = [], receivedAt } = positions.get(connectionId) ?? {};
  if (error !== null || missing.length > 0 || !isCurrent(receivedAt, now)) return;
  const value = moveValueOfDeals(symbol, deals, rows);
  if (value !== null) noteMoveValue(connectionId, symbol, value);
}

async function readContract(
  connectionId: string,
  symbol: string,
  lot: UsualLot,
  currency: string,
): Promise<ContractFacts | null> {
  const { symbols } = await loadSymbols(connectionId);
  const priceOf = async (name: string) => {
    const quote = (await fetchTick(connectionId, name)) ?? polledQuote(connectionId, name);
    return quote && (quote.bid + quote.ask) / 2;
  };
  const pairPrice = async (pair: string) => {
    const found = sameMarketIn(symbols, pair);
    return found ? priceOf(found.name) : null;
  };
  const [rate, price, margin] = await Promise.all([
    exchangeRate(lot.currency, currency, pairPrice),
    priceOf(symbol),
    fetchMargin(connectionId, symbol, { volume: 1, action: "buy" }),
  ]);
  return rate === null ? null : { lot, rate, price, margin };
}

function polledQuote(connectionId: string, symbol: string) {
  const { data } = bridgeDataSnapshot();
  const entry = data && connectionsOf(data).find((each) => idOfBridgeData(each) === connectionId);
  return normalizeTicks(entry?.ticks).get(symbol) ?? null;
}

type PairPrice = (pair: string) => Promise<number | null>;

/** Returns the exchange rate, through the US dollar if there is no direct pair. Returns null if the rate is unknown. */
export async function exchangeRate(from: string, to: string, priceOf: PairPrice): Promise<number | null> {
  if (from === to) return 1;
  const direct = await priceOf(from + to);
  if (direct !== null) return direct;
  const reverse = await priceOf(to + from);
  if (reverse !== null) return 1 / reverse;
  if (from === "USD" || to === "USD") return null;
  const [toDollar, fromDollar] = [await exchangeRate(from, "USD", priceOf), await exchangeRate("USD", to, priceOf)];
  return toDollar !== null && fromDollar !== null ? toDollar * fromDollar : null;
}

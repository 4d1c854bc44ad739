import { keepAsking, startPoll } from "../../../state/poll";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { SharedSources } from "../../../state/shared-sources";
import { computeSpotFillPosition } from "../../crypto/positions/spot-fills";
import { cryptoOrdersErrorReason, type SpotOrdersCheck, validateSpotOrdersResponse } from "./spot-orders";

export interface SpotNews {
  /** Null before the first answer. */
  orders: SpotOrdersCheck | null;
  rule: CryptoSymbolRule | null;
  /** What the coins held cost on average; 0 without any. */
  average: number;
}

export interface SpotPair {
  exchange: string;
  /** The exchange's name of it. */
  pair: string;
}

export const NO_SPOT_NEWS: SpotNews = { orders: null, rule: null, average: 0 };

const POLL_MS = 6000;
const SLOWEST_MS = 30_000;

const feeds = new SharedSources(({ exchange, pair }: SpotPair) => `${exchange}|${pair}`, openFeed);

/** Open orders and holding of a spot pair, asked for once for however many charts. */
export const subscribeSpotPair = (pair: SpotPair, listener: (news: SpotNews) => void): (() => void) =>
  feeds.subscribe(pair, listener);

export const refreshSpotPair = (pair: SpotPair): void => feeds.sourceOf(pair)?.refresh();

const readSpotOrders = async ({ exchange, pair }: SpotPair): Promise<SpotOrdersCheck> =>
  validateSpotOrdersResponse(
    await soonOrFailed(cryptoTradeApi.orders({ exchange, market: "spot", symbol: pair })),
    exchange,
    pair,
  );

function openFeed(wanted: SpotPair, tell: (news: SpotNews) => void) {
  const { exchange, pair } = wanted;
  let news = NO_SPOT_NEWS;
  const change = (patch: Partial<SpotNews>) => {
    news = { ...news, ...patch };
    tell(news);
  };
  change({});
  const steady = { everyMs: POLL_MS, slowestMs: SLOWEST_MS, restsHidden: true };
  const orders = startPoll({
    ...steady,
    // Orders that nobody can confirm any more must not stand there as if they were.
    worksOffline: true,
    ask: () => readSpotOrders(wanted),
    take: (answer) => change({ orders: answer }),
    failed: (error) => change({ orders: { ok: false, grund: cryptoOrdersErrorReason(error) } }),
  });
  const holding = startPoll({
    ...steady,
    ask: () => soonOrFailed(cryptoTradeApi.holdings(pair, exchange)),
    take: ({ fills }) => {
      const { position, avgEntry } = computeSpotFillPosition(Array.isArray(fills) ? fills : []);
      change({ average: position > 0 ? avgEntry : 0 });
    },
    failed: () => change({ average: 0 }),
  });
  const endRule = keepAsking(
    async () => {
      const meta = await soonOrFailed(cryptoTradeApi.meta(pair, "spot", exchange));
      const isOwn = meta.market === "spot" && meta.symbol === pair && (meta.exchange ?? exchange) === exchange;
      if (!isOwn) throw new Error("the rule of another pair");
      return meta.rule;
    },
    (rule) => change({ rule }),
  );
  return {
    refresh: () => {
      orders.askNow();
      holding.askNow();
    },
    end: () => {
      orders.end();
      holding.end();
      endRule();
    },
  };
}

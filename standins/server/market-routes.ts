import type { Answer } from "../http";
import type { PriceProcess } from "../market";
import { bucketEnd, isTimeframe } from "../market/bars";
import type { Listing } from "../market/listings";
import { newestTrades } from "../market/tape";
import type { Relay } from "./bridge-routes";
import type { EventStreams } from "./events";
import { type Call, DONE, isoTime, type Routes, refuse, text } from "./routes";

const TIMEFRAMES: Record<string, string> = {
  M1: "M1",
  M5: "M5",
  M15: "M15",
  M30: "M30",
  H1: "H1",
  H4: "H4",
  D: "D1",
  W: "W1",
  M: "MN",
};

/** The timeframes of the candles that terminals upload to the server. */
const LENT_TIMEFRAMES = new Set(["M1", "M5", "M15", "M30", "H1", "H4", "D1"]);

export function marketRoutes(market: PriceProcess, streams: EventStreams, relay: Relay): Routes {
  /** Finds a listing by the server's name: "XAU_USD" is XAUUSD, and "NAS100_USD" is NAS100. */
  const instrument = (id: string): Listing | undefined =>
    market.listing(id.replace("_", "")) ?? market.listing(id.replace(/_.*/, ""));

  const priceOf = (listing: Listing) => {
    const { bid, ask, time } = market.quote(listing.name) ?? { bid: 0, ask: 0, time: 0 };
    return { bid, ask, time: isoTime(time), spread: Number((ask - bid).toFixed(listing.digits)) };
  };

  function candles({ query }: Call) {
    const listing = instrument(text(query.get("instrument")));
    const timeframe = TIMEFRAMES[text(query.get("granularity"))];
    const count = Number(query.get("count") ?? 500);
    const to = query.get("to");
    if (!listing || !timeframe || !(count >= 1 && count <= 5000)) return refuse(400, "invalid_params");
    const bars = market.bars(listing.name, timeframe, count, to ? Number(to) : undefined);
    return {
      body: {
        candles: bars.toReversed().map(([time, open, high, low, close, volume]) => ({
          time: isoTime(time * 1000),
          open: String(open),
          high: String(high),
          low: String(low),
          close: String(close),
          volume,
        })),
      },
    };
  }

  /**
   * Returns the finished candles that the terminal on the user's other computer has uploaded. They equal those of the
   * simulated market, because the broker of the account on that computer uses UTC and the same symbol names.
   */
  function lentBars({ query }: Call): Answer {
    const [timeframe, symbol] = [text(query.get("tf")), text(query.get("symbol"))];
    const limit = Number(query.get("limit") ?? 2000);
    if (!isTimeframe(timeframe) || !LENT_TIMEFRAMES.has(timeframe)) return { body: { bars: [] } };
    const until = Math.min(relay.candlesUntil, market.nowOf(symbol));
    const hasEnded = (time: number) => bucketEnd(timeframe, time * 1000) <= until;
    return {
      body: {
        bars: market
          .bars(symbol, timeframe, limit + 1, until)
          .filter(([time]) => hasEnded(time))
          .slice(-limit)
          .reverse()
          .map(([time, open, high, low, close, volume]) => ({ time, open, high, low, close, volume })),
      },
    };
  }

  /**
   * Returns the trades that the server has recorded at the exchanges. They equal the trades of the simulated market.
   */
  function recordedTrades({ query }: Call): Answer {
    const [from, to, limit] = ["from", "to", "limit"].map((name) => Number(query.get(name))) as [
      number,
      number,
      number,
    ];
    if (!["bitget", "binance"].includes(text(query.get("source"))) || !(to >= from))
      return refuse(400, "invalid_params");
    const trades = newestTrades(market, text(query.get("symbol")), limit, from, to);
    return {
      body: { ok: true, trades: trades.map(({ price, size, side, time }) => ({ p: price, v: size, ts: time, side })) },
    };
  }

  function stream({ query, response }: Call): undefined {
    const opened = streams.open(response);
    for (const id of text(query.get("instruments")).split(",")) {
      const listing = instrument(id);
      if (!listing) continue;
      const push = () => {
        const { bid, ask, time } = priceOf(listing);
        opened.send({ type: "price", instrument: id, bid, ask, time });
      };
      opened.onEnd(market.onTick(listing.name, push));
    }
  }

  return {
    "GET /api/market/quote": ({ query }) => ({
      body: {
        quotes: text(query.get("symbols"))
          .split(",")
          .flatMap((id) => {
            const listing = instrument(id);
            if (!listing) return [];
            const { bid, ask, spread, time: ts } = priceOf(listing);
            return [{ symbol: id, bid: String(bid), ask: String(ask), spread: String(spread), ts }];
          })
          .reverse(),
      },
    }),
    "GET /api/market/candles": candles,
    "GET /api/market/stream": stream,
    // Uploaded candles don't have to be stored, because they come from the same simulated market.
    "POST /api/market/history": ({ body }) =>
      Array.isArray(body.bars) && text(body.symbol) ? DONE : refuse(400, "invalid_body"),
    "GET /api/market/history": lentBars,
    "GET /api/market/history/trades": recordedTrades,
  };
}

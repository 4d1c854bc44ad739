import type { PriceProcess } from "../../market";
import type { ExchangeAccount } from "./account";
import type { HoldSide } from "./futures-book";
import { type MarketKind, type Pair, pairOf } from "./pairs";

const HOUR = 3_600_000;

/** Fills an account with trades, positions and orders, as a trader may have left them in the last weeks. */
export function tradeSamples(account: ExchangeAccount, market: PriceProcess, now: number): void {
  const pair = (symbol: string, kind: MarketKind) => pairOf(market, symbol, kind) as Pair;
  const priceAt = (symbol: string, hoursAgo: number) => market.quote(symbol, now - hoursAgo * HOUR)?.last ?? 0;
  const sizeFor = (worth: number, price: number, { sizeStep, quantityPrecision }: Pair) =>
    (Math.max(1, Math.round(worth / price / sizeStep)) * sizeStep).toFixed(quantityPrecision);

  const trade = (symbol: string, holdSide: HoldSide, worth: number, hoursAgo: number) => {
    account.futures.fund(now - hoursAgo * HOUR);
    const rule = pair(symbol, "futures");
    const price = priceAt(symbol, hoursAgo);
    const size = Number(sizeFor(Math.abs(worth), price, rule));
    const action = worth > 0 ? "open" : "close";
    const at = now - hoursAgo * HOUR;
    account.futures.fill({ symbol, holdSide, action, size, price, feeRate: rule.takerFeeRate, at });
  };
  for (const symbol of ["ETHUSDT", "SOLUSDT"]) account.futures.setTerms(symbol, "isolated", 5, false);
  trade("BTCUSDT", "long", 4000, 41);
  trade("BTCUSDT", "long", 3000, 29);
  trade("BTCUSDT", "long", -1500, 20);
  trade("ETHUSDT", "short", 3500, 17);
  trade("BTCUSDT", "long", 2500, 11);
  trade("SOLUSDT", "long", 1200, 6);

  for (const [symbol, worth, hoursAgo] of [
    ["BTCUSDT", 1500, 900],
    ["BTCUSDT", 2000, 410],
    ["ETHUSDT", 1800, 260],
  ] as const) {
    const rule = pair(symbol, "spot");
    const price = priceAt(symbol, hoursAgo);
    const size = Number(sizeFor(worth, price, rule));
    const at = now - hoursAgo * HOUR;
    account.spot.fill({ symbol, coin: rule.coin, side: "buy", size, price, feeRate: rule.takerFeeRate, at });
  }

  // Returns a price at a distance from the current one, so that an order at this price stays open for a while.
  const away = (symbol: string, share: number) =>
    (priceAt(symbol, 0) * (1 + share)).toFixed(pair(symbol, "futures").pricePrecision);
  const futures = { market: "futures", leverage_acknowledged: true } as const;
  const spot = { market: "spot", orderType: "limit" } as const;
  const size = (symbol: string, kind: MarketKind, worth: number) =>
    sizeFor(worth, priceAt(symbol, 0), pair(symbol, kind));
  const stop = { leverage_acknowledged: true, holdSide: "long", symbol: "BTCUSDT" };
  account.plans.placeTpsl({ ...stop, planType: "pos_loss", triggerPrice: away("BTCUSDT", -0.05) });
  account.plans.placeTpsl({ ...stop, planType: "pos_profit", triggerPrice: away("BTCUSDT", 0.08) });
  const dip = { symbol: "BTCUSDT", side: "long", action: "open", size: size("BTCUSDT", "futures", 1500) };
  account.order({ ...futures, ...dip, orderType: "limit", price: away("BTCUSDT", -0.03) }, "sample-1");
  const rebuy = { ...futures, symbol: "ETHUSDT", side: "short", action: "close", orderType: "market" };
  account.plans.placeOrder({ ...rebuy, size: size("ETHUSDT", "futures", 1700), triggerPrice: away("ETHUSDT", -0.06) });
  const sale = { ...spot, symbol: "BTCUSDT", side: "sell", size: size("BTCUSDT", "spot", 1000) };
  account.order({ ...sale, price: away("BTCUSDT", 0.06) }, "sample-2");
}

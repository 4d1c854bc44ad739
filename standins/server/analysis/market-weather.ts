import type { PriceProcess } from "../../market";
import { hashText, Noise } from "../../market/noise";
import { liquidationsBetween } from "../../market/tape";
import { isoTime } from "../routes";

const COINS = ["BTC", "ETH", "SOL"];
const DAY = 86_400_000;

/**
 * Returns four key figures for each coin. For the last coin, the profit of the holders is missing, so that the page
 * must also handle an unknown figure.
 */
export function marketWeather(market: PriceProcess, now: number) {
  return {
    stand: isoTime(Math.floor(now / 60_000) * 60_000),
    coins: COINS.map((coin, index) => {
      const symbol = `${coin}USD`;
      const noise = new Noise(hashText(symbol, market.seed)).at(95, Math.floor(now / (8 * 3_600_000)));
      const satz = Number((0.0012 * (noise.uniform() - 0.4)).toFixed(6));
      const mvrv = index < 2 ? Number((0.8 + 2.6 * noise.uniform()).toFixed(2)) : null;
      const price = market.quote(symbol)?.bid ?? 1;
      const before = market.quote(symbol, now - DAY)?.bid ?? price;
      const liquidated = liquidationsBetween(market, symbol, now - DAY, now);
      const sum = (wanted: string) =>
        Math.round(liquidated.reduce((usd, { side, price, size }) => (side === wanted ? usd + price * size : usd), 0));
      return {
        coin,
        kurs24hPct: (price / before - 1) * 100,
        funding: { satz, ampel: Math.abs(satz) < 0.0001 ? "gruen" : Math.abs(satz) < 0.0005 ? "gelb" : "rot" },
        openInterest: { usd: Math.round(price * 180_000), aenderung24hPct: 16 * (noise.uniform() - 0.4) },
        liquidationen24h: { longUsd: sum("long"), shortUsd: sum("short") },
        halterGewinn: {
          verfuegbar: mvrv !== null,
          mvrv,
          ampel: mvrv === null ? "" : mvrv > 2.4 ? "gruen" : mvrv > 1.4 ? "gelb" : "rot",
        },
      };
    }),
  };
}

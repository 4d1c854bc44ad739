import type { Market } from "../types";

/** Converts an amount at the current rate. If no pair contains both currencies, converts through US dollars. */
export function convert(market: Market, amount: number, from: string, to: string): number {
  if (from === to || amount === 0) return amount;
  const direct = rate(market, from, to);
  if (direct !== undefined) return amount * direct;
  return amount * (rate(market, from, "USD") ?? 1) * (rate(market, "USD", to) ?? 1);
}

function rate(market: Market, from: string, to: string): number | undefined {
  const direct = market.quote(from + to);
  if (direct) return direct.bid;
  const reverse = market.quote(to + from);
  return reverse && 1 / reverse.ask;
}

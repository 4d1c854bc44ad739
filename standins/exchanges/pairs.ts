import type { PriceProcess } from "../market";
import { ASSETS, type Listing } from "../market/listings";
import type { Bar } from "../types";

/** Returns the listing of a pair. The exchanges trade all coins against USDT, and also the euro. */
export function pairOf(market: PriceProcess, symbol: string | null): Listing | undefined {
  if (!symbol?.endsWith("USDT")) return undefined;
  const listing = market.listing(symbol);
  return listing?.kind === "crypto" || symbol === "EURUSDT" ? listing : undefined;
}

export function pairs(market: PriceProcess): { symbol: string; listing: Listing }[] {
  return market.instruments
    .filter(({ kind }) => kind === "crypto")
    .map(({ name }) => ({ symbol: `${name}T`, listing: market.listing(name) as Listing }));
}

/** Returns how many coins one swap contract contains. A contract is always worth a few hundred dollars. */
export function contractValue(listing: Listing): number {
  const value = ASSETS.get(listing.assets[0])?.value ?? 1;
  return Number((10 ** Math.round(Math.log10(400 / value))).toPrecision(1));
}

export interface Period {
  limit: number;
  /** The first and the last opening time of the bars, in ms. */
  from?: number;
  to?: number;
}

/** Returns the newest bars of a period, oldest first. */
export function barsIn(market: PriceProcess, name: string, timeframe: string, { limit, from, to }: Period): Bar[] {
  const bars = market.bars(name, timeframe, limit, to);
  return from === undefined ? bars : bars.filter(([time]) => time * 1000 >= from);
}

export function priceText(listing: Listing, price: number): string {
  return price.toFixed(listing.digits);
}

export function sizeText(listing: Listing, size: number): string {
  return size.toFixed(listing.volumeDigits);
}

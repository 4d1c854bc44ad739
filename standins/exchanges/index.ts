import type { FeedExchange } from "../../src/page-api/hosts";
import type { PriceProcess } from "../market";
import type { Clock } from "../types";
import { createBinance } from "./binance";
import { type Bitget, createBitget } from "./bitget";
import { createOkx, type Okx } from "./okx";
import type { Venue } from "./venue";

/** Simulates the public market data of the exchanges. All of them use the prices of the same simulated market. */
export interface Exchanges extends Readonly<Record<FeedExchange, Venue>> {
  readonly bitget: Bitget;
  readonly okx: Okx;
}

export function createExchanges({ clock, market }: { clock: Clock; market: PriceProcess }): Exchanges {
  return {
    binance: createBinance(market, clock),
    bitget: createBitget(market, clock),
    okx: createOkx(market, clock),
  };
}

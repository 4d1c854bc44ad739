import { SharedPush } from "../shared-push";

/**
 * The parts of an exchange account that a request can change:
 * - "orders": open orders and stops.
 * - "positions": positions and coins.
 * - "terms": what applies to the next order of a trading pair, such as the leverage and the free margin.
 */
export type AccountTopic = "orders" | "positions" | "terms";

export interface ExchangeWrite {
  exchange: string;
  about: readonly AccountTopic[];
}

/**
 * Sends an event after each request that may have changed an exchange account, even if the request failed. Listeners
 * are called before the sender gets the answer, so that older data already counts as out of date at that time.
 */
export const exchangeWrites = new SharedPush<ExchangeWrite>(() => undefined);

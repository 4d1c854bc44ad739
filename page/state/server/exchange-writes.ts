import { SharedPush } from "../shared-push";

/**
 * What may be other than it was on an exchange account: waiting orders and stops, what is held, or a pair's rules with
 * leverage and free margin.
 */
export type AccountTopic = "orders" | "positions" | "terms";

export interface ExchangeWrite {
  exchange: string;
  about: readonly AccountTopic[];
}

/**
 * Tells that a request may just have changed an account, whatever was answered. Told before its sender hears the answer,
 * so that whatever was read before is known to be old by then.
 */
export const exchangeWrites = new SharedPush<ExchangeWrite>(() => undefined);

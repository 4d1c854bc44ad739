import { positiveOrNull, powerOfTenth } from "../../../state/numbers";
import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { withoutDust } from "../decimal-text";
import { baseCoinOf } from "./crypto-ticket";
import { type CryptoSource, useTicket } from "./order-desk";

/** Shows the smallest order that the exchange accepts, in coins and in USDT. Not every exchange names its minimums. */
export function SmallestOrder({ source, rule }: { source: CryptoSource; rule: CryptoSymbolRule }) {
  const t = useT();
  const ticket = useTicket(source);
  const coins = withoutDust(positiveOrNull(rule.minTradeAmount) ?? powerOfTenth(rule.quantityPrecision));
  // Round up to whole USDT, so that the text doesn't change with every price. Use the market price, and not a typed limit,
  // so that typing doesn't change the text.
  const usdt = Math.max(rule.minTradeUsdt ?? 0, Math.ceil(coins * (ticket.mid ?? 0)));
  return t("cryptoTrade.minNotice", { amount: plainNumber(coins), coin: baseCoinOf(ticket), usdt });
}

import { useTicketsAt } from "../../state/trade-route/open-tickets";
import type { HoldSide } from "../crypto/orders/order-lines";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import { accountOf } from "../crypto/sending/exchange-commands";
import type { ChartTradeAccount } from "./margin";

/**
 * Returns what the chart trades: always futures, even if the chart shows spot prices. Example: "Bitget · Futures 10×".
 */
export function tradedAccount(exchangeName: string, account: ChartTradeAccount | null, side?: HoldSide): string {
  const sides: readonly HoldSide[] = side ? [side] : ["long", "short"];
  const leverages = new Set(sides.flatMap((one) => accountLeverage(account, one) ?? []));
  return [`${exchangeName} · Futures`, [...leverages].map((leverage) => `${leverage}×`).join("/")].join(" ").trim();
}

/** Returns true if a trade panel of the exchange trades spot. The user may then expect the chart to trade spot, too. */
export const useTicketOnSpot = (exchange: string): boolean =>
  useTicketsAt(accountOf(exchange)).some(({ market }) => market === "spot");

import { useTicketsAt } from "../../state/trade-route/open-tickets";
import type { HoldSide } from "../crypto/orders/order-lines";
import { accountLeverage } from "../crypto/panel/crypto-ticket";
import { accountOf } from "../crypto/sending/exchange-commands";
import type { ChartTradeAccount } from "./margin";

/** Charts trade futures also while they show the spot market: "Bitget · Futures 10×". */
export function tradedAccount(exchangeName: string, account: ChartTradeAccount | null, side?: HoldSide): string {
  const sides: readonly HoldSide[] = side ? [side] : ["long", "short"];
  const leverages = new Set(sides.flatMap((one) => accountLeverage(account, one) ?? []));
  return [`${exchangeName} · Futures`, [...leverages].map((leverage) => `${leverage}×`).join("/")].join(" ").trim();
}

/** Whoever has the order panel on the spot market may take the chart's buttons for the same. */
export const useTicketOnSpot = (exchange: string): boolean =>
  useTicketsAt(accountOf(exchange)).some(({ market }) => market === "spot");

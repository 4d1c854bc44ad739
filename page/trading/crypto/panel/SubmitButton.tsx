import { usePanelFits } from "../../../controls/panel-fit";
import { useT } from "../../../texts";
import { formatPrice } from "../../../ui";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { OrderButton } from "../../OrderButton";
import { accountOf } from "../sending/exchange-commands";
import { accountLeverage, baseCoinOf, entryPrice, isPriced, orderOf, restFaultOf } from "./crypto-ticket";
import { openOrder } from "./open-order";
import { type CryptoSource, type DeskNow, useTicket } from "./order-desk";

/** Shows the side, the price, the size and the leverage of exactly the order that it sends. */
export function SubmitButton({ source, desk }: { source: CryptoSource; desk: DeskNow }) {
  const t = useT();
  const ticket = useTicket(source);
  const { exchange, pair, market, form, rule, account } = ticket;
  const running = CommandsStore((state) => runningAt(state, { account: accountOf(exchange), symbol: pair }));
  const hasRoom = usePanelFits();
  const order = orderOf(ticket);
  const body = order.ok ? order.body : null;
  const isBuy = market === "spot" ? form.spotSide === "buy" : form.side === "long";
  const side = market === "spot" ? `trade.${form.spotSide}` : `trade.sltp.${form.side}`;
  const quoteSize = body && "quoteSize" in body ? body.quoteSize : undefined;
  const size = quoteSize ? `${quoteSize} USDT` : body?.size && `${body.size} ${baseCoinOf(ticket)}`;
  // The order gets the account's leverage, even if the user has chosen another one but not set it yet.
  const leverage = market === "futures" ? accountLeverage(account, form.side) : null;
  const hasNoLimit = form.orderType === "limit" && form.limitPrice.trim() === "";
  const missing =
    form.amount.trim() === "" ? "cryptoTrade.amountMissing" : hasNoLimit ? "cryptoTrade.limitMissing" : null;
  const price = entryPrice(ticket);
  const rests = restFaultOf(ticket);
  const whyOff = () => {
    if (running) return "trade.orderRunning";
    if (rests) return `cryptoTrade.err.${rests}`;
    if (price === null && isPriced(ticket)) return "trade.priceWaiting";
    if (missing) return missing;
    return hasRoom ? null : "trade.panelTooSmall";
  };
  const off = whyOff();
  return (
    <OrderButton
      variant={isBuy ? "buy" : "sell"}
      disabled={off !== null}
      busy={running !== undefined}
      {...(off && { title: t(off) })}
      side={t("cryptoTrade.submitOrder")}
      price={formatPrice(hasNoLimit ? null : price, rule?.pricePrecision)}
      size={missing ? t(missing) : `${t(side)} ${size ?? "—"}${leverage === null ? "" : ` · ${leverage}×`}`}
      onOrder={() => openOrder(desk)}
    />
  );
}

import type { ReactNode } from "react";
import { faultText } from "../../../state/number-fault";
import { useT } from "../../../texts";
import { formatMoney, SteadyLine } from "../../../ui";
import { Warning } from "../../Warning";
import { fillsAtOnce } from "../orders/at-once";
import styles from "./CryptoPanel.module.css";
import {
  accountLeverage,
  baseCoinOf,
  entryPrice,
  isSelling,
  orderOf,
  orderSize,
  significant,
  typedAmount,
  typedLimit,
} from "./crypto-ticket";
import { type CryptoSource, useTicket } from "./order-desk";

interface AmountMeaningProps {
  source: CryptoSource;
  /** A text for the line after the meaning. */
  children: ReactNode;
}

/**
 * Shows what the typed amount is worth at the order's price, or what is wrong with it or with the limit price. Beginners
 * use a limit below the market price as a stop, so the text also warns if the market would fill the order at once. But
 * as long as the order can't be sent, the user needs the room to read why, for example the smallest order.
 */
export function AmountMeaning({ source, children }: AmountMeaningProps) {
  const t = useT();
  const meaning = useMeaning(source);
  const ticket = useTicket(source);
  const limit = typedLimit(ticket);
  const isAtOnce =
    limit.is === "number" && fillsAtOnce(!isSelling(ticket), limit.value, ticket) === true && orderOf(ticket).ok;
  return (
    <SteadyLine className={styles.amountTexts}>
      {isAtOnce && <Warning text={t("chartOrder.sofort")} />} {isAtOnce && <br />}
      {meaning} {meaning && <br />}
      {!isAtOnce && children}
    </SteadyLine>
  );
}

function useMeaning(source: CryptoSource): ReactNode {
  const t = useT();
  const ticket = useTicket(source);
  const { market, unit, account, form } = ticket;
  const typed = typedAmount(ticket);
  const amount = typed.is === "number" ? typed.value : 0;
  const price = entryPrice(ticket);
  const fault = [typed, typedLimit(ticket)].find(({ is }) => is === "fault");
  if (fault?.is === "fault") return <Warning text={faultText(fault.why)} />;
  if (!(amount > 0) || price === null) return null;

  const coin = baseCoinOf(ticket);
  const isUsd = unit === "usd";
  const text = () => {
    if (market === "spot") {
      // A sale can be for a little less than the typed amount (see `orderSize`).
      const coins = (isSelling(ticket) && Number(orderSize(ticket, "coin"))) || amount / price;
      return isUsd ? `≈ ${significant(coins)} ${coin}` : `≈ ${formatMoney(amount * price)} USD`;
    }
    const lev = accountLeverage(account, form.side);
    if (lev === null) return null;
    const value = isUsd ? amount * lev : amount * price;
    const figures = { lev, notional: formatMoney(value), margin: formatMoney(value / lev) };
    return isUsd
      ? t("cryptoTrade.marginCalc", { ...figures, coins: significant(value / price), coin })
      : t("cryptoTrade.marginCalcCoin", figures);
  };
  const meaning = text();
  return meaning ?? <Warning text={t("cryptoTrade.leverageUnknownNotice")} />;
}

import { useRef } from "react";
import { useAccountSummary, useAccountSummaryOutdated, useOpenSwap } from "../../state/accounts/account-summaries";
import { useActiveBroker } from "../../state/accounts/broker-store";
import { useToday } from "../../state/use-now";
import { clockStampOf } from "../../state/when";
import { useT } from "../../texts";
import { formatTimeOfDay } from "../../texts/times";
import { classes, formatMoney, formatProfit } from "../../ui";
import styles from "./StatusBar.module.css";

/**
 * Shows the balance and the other figures of the active account. Some figures are hidden in a narrow window, but the
 * tooltip contains all of them.
 */
export function AccountFigures() {
  // The widths of the figures only grow. The key resets them when another account becomes active.
  return <Figures key={useActiveBroker()?.id ?? ""} />;
}

function Figures() {
  const t = useT();
  const summary = useAccountSummary();
  const confirmedAt = useAccountSummaryOutdated();
  const today = useToday();
  const swap = useOpenSwap(summary ? [summary.connectionId] : []);
  if (!summary) return null;
  const { profit } = summary;
  const figures = (["balance", "equity", "margin", "freeMargin"] as const).map((name) => ({
    name,
    label: t(`account.${name}`),
    value: formatMoney(summary[name]),
  }));
  const all = figures.map(({ label, value }) => `${label} ${value}`).join(" · ");
  return (
    <span className={classes(styles.figures, confirmedAt !== null && styles.old)} data-tooltip={all}>
      {confirmedAt !== null && (
        <span>{t("pending.standAt", { time: formatTimeOfDay(stampOf(confirmedAt), today) })}</span>
      )}
      {figures.map(({ name, label, value }) => (
        <AccountFigure key={name} label={label} value={value} className={styles[name]} />
      ))}
      {Number.isFinite(profit) && (
        <AccountFigure
          label={t("account.pl")}
          value={`${(profit as number) >= 0 ? "+" : ""}${formatMoney(profit)}`}
          className={(profit as number) >= 0 ? styles.gain : styles.loss}
          roomFor="+0'000.00"
          title={Boolean(swap) && t("account.withSwap", { swap: formatProfit(swap) })}
        />
      )}
    </span>
  );
}

/** Returns null if the figures were never confirmed. A dash is then shown instead of the time. */
const stampOf = (moment: number) => (moment === 0 ? null : clockStampOf(moment));

interface AccountFigureProps {
  label: string;
  value: string;
  className?: string | undefined;
  /** A sample value. The figure is always at least as wide as this text. */
  roomFor?: string;
  title?: string | false;
}

export function AccountFigure({ label, value, className, roomFor = "", title }: AccountFigureProps) {
  // The width only grows. Otherwise, every price change would move the figures to the right of this one.
  const widest = useRef(roomFor);
  if (value.length > widest.current.length) widest.current = value.replace(/\d/g, "0");
  return (
    <span className={classes(styles.figure, className)} data-tooltip={title || undefined}>
      {label}{" "}
      <span className={classes(styles.value, styles.steady)} data-widest={widest.current}>
        {value}
      </span>
    </span>
  );
}

import { useEffect } from "react";
import { useT } from "../../../texts";
import { Button, formatPrice, Segmented, Select, SteadyLine } from "../../../ui";
import { plainNumber } from "../../../ui/decimal";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import ticket from "../../Ticket.module.css";
import { Warning } from "../../Warning";
import { applyLeverage, changeMarginMode } from "../acts/change-leverage";
import { signedDistancePercent } from "../liquidation/liquidation";
import { marginModeOf, plannedLiquidation } from "../liquidation/planned-liquidation";
import { previewLines } from "../liquidation/preview-line";
import { MakerEntryStore } from "../maker-store";
import { accountOf } from "../sending/exchange-commands";
import styles from "./CryptoPanel.module.css";
import { accountLeverage, chosenLeverage, entryPrice, leverageOptions, orderFees, orderSize } from "./crypto-ticket";
import { positionsOf } from "./FuturesAccount";
import type { FormProps } from "./form-props";
import { type CryptoSource, type DeskNow, useTicket } from "./order-desk";

/** Lets the user change the pair's leverage, and shows what it means for the planned order. */
export function LeverageFields({ source, desk, onChange }: FormProps & { desk: DeskNow }) {
  const t = useT();
  const { account, form, rule } = source;
  const isSending = useIsSending(source);
  const options = leverageOptions(rule?.maxLeverage);
  const chosen = chosenLeverage(source);
  const acc = accountLeverage(account, form.side);
  return (
    <div className={ticket.fields}>
      <div className={ticket.row}>
        <span className={ticket.label}>{t("cryptoTrade.leverage")}</span>
        <Select
          hideLabel
          label={t("cryptoTrade.leverage")}
          value={chosen}
          onChange={(leverage) => onChange({ leverage })}
          options={[...new Set([...options, chosen])]
            .sort((a, b) => a - b)
            .map((leverage) => ({ value: leverage, label: `${leverage}×` }))}
        />
        <Button disabled={isSending} onClick={() => applyLeverage(desk)}>
          {t("cryptoTrade.setLeverage")}
        </Button>
      </div>
      <AccountLeverage account={account} />
      {acc !== null && acc !== chosen && <Warning text={t("cryptoTrade.leverageNotSet", { sel: chosen, acc })} />}
      <Liquidation source={source} leverage={chosen} />
      <Fees source={source} />
    </div>
  );
}

/** The switch for the margin mode. All positions of the pair share the mode, so it is locked while one is open. */
export function MarginModeRow({ source, desk }: { source: CryptoSource; desk: DeskNow }) {
  const t = useT();
  const isSending = useIsSending(source);
  const isLocked = positionsOf(source).length > 0;
  return (
    <div className={ticket.fields}>
      <div className={styles.line}>
        <span className={ticket.label}>{t("cryptoTrade.marginModeLabel")}</span>
        <Segmented
          label={t("cryptoTrade.marginModeLabel")}
          value={marginModeOf(source.account?.marginMode)}
          disabled={isSending || isLocked}
          onChange={(mode) => changeMarginMode(desk, mode)}
          options={[
            { value: "crossed", label: t("cryptoTrade.marginModeCross") },
            { value: "isolated", label: t("cryptoTrade.marginModeIsolated") },
          ]}
        />
      </div>
      {isLocked && <p className={styles.note}>{t("cryptoTrade.marginModeLocked")}</p>}
    </div>
  );
}

const useIsSending = ({ exchange, pair }: CryptoSource): boolean =>
  CommandsStore((state) => runningAt(state, { account: accountOf(exchange), symbol: pair })) !== undefined;

function AccountLeverage({ account }: Pick<CryptoSource, "account">) {
  const t = useT();
  if (!account) return null;
  const { cross = 0, long, short } = account.leverage ?? {};
  const isCross = marginModeOf(account.marginMode) === "crossed";
  if (isCross && cross < 1) return null;
  return (
    <p className={styles.note}>
      {isCross
        ? t("cryptoTrade.leverageCurrentCross", { lev: cross })
        : t("cryptoTrade.leverageCurrent", { long: long ?? "—", short: short ?? "—" })}
    </p>
  );
}

/** Shows the liquidation price of the planned position, here and as a line on the pair's charts. */
function Liquidation({ source, leverage }: { source: CryptoSource; leverage: number }) {
  const t = useT();
  const now = useTicket(source);
  const { panelId, pair, market, form, mid, account, positions, rule } = now;
  const { price, isRough, preview } = plannedLiquidation({
    pair,
    market,
    action: form.action,
    side: form.side,
    plannedSize: Number(orderSize(now, "coin")),
    price: entryPrice(now) ?? 0,
    mid,
    selectedLeverage: leverage,
    account,
    positions,
  });
  const shown = price === null ? null : formatPrice(price, rule?.pricePrecision);
  const title = t(preview.mode === "leverage" ? "chart.liqPreviewLevTooltip" : "chart.liqPreviewTooltip");
  useEffect(() => {
    const confidence = isRough ? "rough" : "good";
    const label = `~LIQ ${shown} · ${leverage}×`;
    previewLines.change(panelId, { line: price === null ? null : { price, label, title, confidence } });
  }, [panelId, price, shown, leverage, title, isRough]);
  useEffect(() => () => previewLines.change(panelId, { line: null }), [panelId]);

  const away = price === null || mid === null ? null : signedDistancePercent(price, mid);
  return (
    <SteadyLine className={styles.long}>
      {shown !== null && t("cryptoTrade.liqPreview", { price: shown, lev: leverage, dist: formatPrice(away, 1) })}
      {shown !== null && isRough && ` · ${t("cryptoTrade.liqPreviewRough")}`}
      {preview.mode === "none" && preview.reason === "cross_no_effect" && t("cryptoTrade.liqPreviewCross")}
    </SteadyLine>
  );
}

function Fees({ source }: { source: CryptoSource }) {
  const t = useT();
  const now = useTicket(source);
  const isMaker = MakerEntryStore(({ e }) => e.aktiv);
  const fees = orderFees(now);
  if (!fees) return <SteadyLine className={styles.long} />;
  const amounts = (fee: number) => ({ betrag: formatPrice(fee, 2), rund: formatPrice(fee * 2, 2) });
  const satz = plainNumber(Number(((now.rule?.takerFeeRate ?? 0) * 100).toFixed(3)));
  return (
    <div data-tooltip={t("cryptoTrade.gebuehrHint")}>
      <SteadyLine className={styles.long}>
        {t("cryptoTrade.gebuehrZeile", { ...amounts(fees.taker), satz })}{" "}
        {fees.maker !== null && (
          <span className={isMaker ? styles.strong : undefined}>
            {t("cryptoTrade.gebuehrMaker", amounts(fees.maker))}
          </span>
        )}
      </SteadyLine>
    </div>
  );
}

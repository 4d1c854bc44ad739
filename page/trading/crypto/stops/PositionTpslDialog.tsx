import type { ReactNode } from "react";
import { nameOfAccount } from "../../../state/accounts/account-name";
import { powerOfTenth } from "../../../state/numbers";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import {
  Button,
  Dialog,
  formatPrice,
  formatProfit,
  Notice,
  NumberField,
  numberText,
  Segmented,
  SteadyLine,
} from "../../../ui";
import { Warning } from "../../Warning";
import { accountOf } from "../sending/exchange-commands";
import styles from "./PositionTpslDialog.module.css";
import type { TpslRule } from "./tpsl-draft";
import { kindOfPlan } from "./tpsl-plans";
import { useTpslOrder } from "./use-tpsl-order";

export const TPSL_PERCENT_OPTIONS = [25, 50, 75, 100] as const;

export interface PositionTpslDialogProps {
  symbol: string;
  kind: "tp" | "sl";
  /**
   * The trigger price until the user types another one, for example the price to which a line was dragged. Null to
   * suggest none.
   */
  triggerPrice: number | null;
  position: CryptoPosition;
  /** Null while the pair's rules aren't known. */
  rule: TpslRule | null;
  exchange: string | null | undefined;
  /** The stops and targets that the position already has. */
  plans: readonly PositionTpslPlan[];
  /** Why no new stop or target can be set now. False if nothing prevents it now, undefined if nothing ever does. */
  obstacle?: string | false | undefined;
  onClose: () => void;
  /** Called when the exchange has accepted the stop or target. */
  onDone: () => void;
  /** Called when the user switches between stop and target. Without `onKind`, the user can't switch. */
  onKind?: (kind: "tp" | "sl") => void;
  /** Shown above the form. */
  children?: ReactNode;
}

const KINDS = ["sl", "tp"] as const;

/** Lets the user choose the price of a stop or target and the share of the position that it closes, and sends it. */
export function PositionTpslDialog({ onClose, onKind, obstacle, children, ...order }: PositionTpslDialogProps) {
  const t = useT();
  const { kind, rule, symbol, position, exchange } = order;
  const { draft, priceText, setPriceText, percentText, setPercentText, ...now } = useTpslOrder(order);
  const { isSaving, isLocked, isFar, fault, canSend, send } = now;
  const { percent, sizeText, triggerText, share, result, rest } = draft;
  const close = () => !isSaving && onClose();
  return (
    <Dialog
      open
      size="small"
      title={t(kind === "tp" ? "chart.tpsl.titleTp" : "chart.tpsl.titleSl")}
      closeLabel={t("common.close")}
      onClose={close}
      footer={
        <>
          <Button disabled={isSaving} onClick={close}>
            {t("chart.tpsl.cancel")}
          </Button>
          <Button
            variant={kind === "tp" ? "buy" : "sell"}
            title={obstacle || undefined}
            disabled={!canSend || Boolean(obstacle)}
            onClick={send}
          >
            {t(isSaving ? "chart.tpsl.saving" : "chart.tpsl.confirm")}
          </Button>
        </>
      }
    >
      <div className={styles.form}>
        <div>
          <b>
            {symbol} {t(`trade.sltp.${position.holdSide}`)}
          </b>
          {exchange && ` · ${nameOfAccount(accountOf(exchange), exchange)}`}
        </div>
        {children}
        {onKind && (
          <Segmented
            label={t("chart.tpsl.kindLabel")}
            fill
            value={kind}
            options={KINDS.map((value) => ({ value, label: value.toUpperCase() }))}
            disabled={isSaving}
            onChange={onKind}
          />
        )}
        <NumberField
          // Name the price that is sent if it differs from the typed one. A hint below would move the other fields.
          label={
            Number(priceText) === Number(triggerText)
              ? t("chart.tpsl.priceLabel")
              : t("chart.tpsl.atPrice", { price: triggerText ?? "—" })
          }
          value={priceText}
          step={rule ? powerOfTenth(rule.pricePrecision) : 1}
          disabled={isLocked || isSaving}
          min={0}
          near={isLocked ? null : position.markPrice || position.openPriceAvg}
          error={isFar ? t("trade.feedbackSlTooFar") : undefined}
          onChange={(typed) => setPriceText(numberText(typed))}
        />
        <NumberField
          label={t("chart.tpsl.percentLabel")}
          value={percentText}
          min={1}
          max={100}
          step={1}
          unit="%"
          disabled={isLocked || isSaving}
          error={percent === null ? t("chart.tpsl.pctInvalid") : undefined}
          onChange={(typed) => setPercentText(numberText(typed))}
        />
        <Segmented
          label={t("chart.tpsl.percentLabel")}
          fill
          value={percent}
          options={TPSL_PERCENT_OPTIONS.map((value) => ({ value, label: `${value} %` }))}
          disabled={isLocked || isSaving}
          onChange={(value) => setPercentText(String(value))}
        />
        {isLocked && <Notice tone="warning">{t("chart.tpsl.retryLocked")}</Notice>}
        <dl className={styles.figures}>
          <dt>{t("chart.tpsl.qtyLabel")}</dt>
          <dd>
            {sizeText ?? "—"}
            {share !== null && share !== percent && ` (${share}%)`}
          </dd>
          <dt>{t("chart.tpsl.gvLabel")}</dt>
          <dd className={result !== null && result < 0 ? styles.loss : undefined}>
            {result === null ? "—" : `${formatProfit(result)} USDT`}
          </dd>
          <dt>{t("chart.tpsl.restLabel")}</dt>
          <dd>{formatPrice(rest, rule?.quantityPrecision ?? 0)}</dd>
        </dl>
        {(obstacle !== undefined || order.plans.some((plan) => kindOfPlan(plan) === kind)) && (
          <SteadyLine className={styles.warning}>
            {(obstacle || draft.isOverbooked) && <Warning text={obstacle || t("chart.tpsl.overbooked")} />}
          </SteadyLine>
        )}
        {fault && <Notice tone="danger">{fault}</Notice>}
      </div>
    </Dialog>
  );
}

import { nameOfAccount } from "../../../state/accounts/account-name";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import { Button, Dialog, formatPrice, formatProfit, Notice, NumberField, Segmented } from "../../../ui";
import { accountOf } from "../sending/exchange-commands";
import styles from "./PositionTpslDialog.module.css";
import type { TpslRule } from "./tpsl-draft";
import { useTpslOrder } from "./use-tpsl-order";

export const TPSL_PERCENT_OPTIONS = [25, 50, 75, 100] as const;

export interface PositionTpslDialogProps {
  symbol: string;
  kind: "tp" | "sl";
  /** Where the line was dragged to. */
  triggerPrice: number;
  position: CryptoPosition;
  rule: TpslRule;
  exchange: string | null | undefined;
  onClose: () => void;
  /** The exchange has it. */
  onDone: () => void;
}

/** Asks for which share of a position a stop or target holds, and sends it. */
export function PositionTpslDialog({ onClose, ...order }: PositionTpslDialogProps) {
  const t = useT();
  const { kind, rule, symbol, position, exchange } = order;
  const { draft, percentText, setPercentText, isSaving, isLocked, errorKey, canSend, send } = useTpslOrder(order);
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
          <Button variant={kind === "tp" ? "buy" : "sell"} disabled={!canSend} onClick={send}>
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
        <div>{t("chart.tpsl.atPrice", { price: triggerText ?? "—" })}</div>
        <NumberField
          label={t("chart.tpsl.percentLabel")}
          value={percentText}
          min={1}
          max={100}
          step={1}
          unit="%"
          disabled={isLocked || isSaving}
          error={percent === null ? t("chart.tpsl.pctInvalid") : undefined}
          onChange={(_, text) => setPercentText(text)}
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
          <dd>{formatPrice(rest, rule.quantityPrecision)}</dd>
        </dl>
        {draft.isOverbooked && <Notice tone="warning">{t("chart.tpsl.overbooked")}</Notice>}
        {errorKey && <Notice tone="danger">{t(`cryptoTrade.err.${errorKey}`)}</Notice>}
      </div>
    </Dialog>
  );
}

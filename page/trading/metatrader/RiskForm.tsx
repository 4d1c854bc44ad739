import { useEffect } from "react";
import { useT } from "../../texts";
import { Button, NumberField, Segmented } from "../../ui";
import { LotField } from "./LotField";
import ticket from "./MtTradePanel.module.css";
import { formatAmount2, formatLot } from "./order-ticket";
import styles from "./RiskForm.module.css";
import { type RiskLotResult, sizeByRisk } from "./risk-lot";
import type { TicketForm } from "./ticket-forms";
import { TradeLinesStore, tradeLinesOf } from "./trade-lines-store";
import { type TicketSource, useTicket } from "./use-ticket";

interface RiskFormProps {
  source: TicketSource;
  onChange: (patch: Partial<TicketForm>) => void;
  onShowLines: () => void;
}

/** Risk and reward of an order whose lot follows from its stop-loss line on the chart. */
export function RiskForm({ source, onChange, onShowLines }: RiskFormProps) {
  const t = useT();
  const { symbol, form, connection, prices } = source;
  const shown = TradeLinesStore((state) => tradeLinesOf(state, symbol).shown);
  const hasStop = TradeLinesStore((state) => {
    const { longSl, shortSl } = tradeLinesOf(state, symbol);
    return (form.direction === "long" ? longSl : shortSl) !== null;
  });
  const hasPrice = prices((state) => state.quote !== null);
  if (!shown)
    return (
      <div className={styles.start}>
        <Button fill disabled={!connection || !hasPrice} onClick={onShowLines}>
          {t("trade.risk2.showSl")}
        </Button>
        <p className={ticket.hint}>{t("trade.risk2.showSlHint")}</p>
      </div>
    );
  const lines = TradeLinesStore.getState();
  const inPercent = form.riskUnit === "percent";
  return (
    <>
      <div className={styles.row}>
        <span className={styles.label}>{t("trade.risk2.riskLabel")}</span>
        <Segmented
          size="small"
          label={t("trade.risk2.riskLabel")}
          value={form.riskUnit}
          onChange={(riskUnit) => onChange({ riskUnit })}
          options={[
            { value: "percent", label: "%" },
            { value: "currency", label: "$" },
          ]}
        />
        <NumberField
          key={form.riskUnit}
          hideLabel
          label={t("trade.risk2.riskLabel")}
          value={inPercent ? form.riskPercent : form.riskAmount}
          onChange={(_, text) => onChange(inPercent ? { riskPercent: text } : { riskAmount: text })}
          min={inPercent ? 0.1 : 1}
          step={inPercent ? 0.1 : 1}
        />
      </div>
      <div className={styles.row}>
        <span className={styles.label}>{t("trade.risk2.rrLabel")}</span>
        <span className={styles.ratio}>1 :</span>
        <NumberField
          hideLabel
          label={t("trade.risk2.rrLabel")}
          value={form.rr}
          onChange={(_, rr) => onChange({ rr })}
          min={0.1}
          step={0.1}
        />
      </div>
      {!hasStop && (
        <div className={styles.row}>
          <span className={styles.label}>{t("trade.risk2.lot")}</span>
          <span />
          <LotField label={t("trade.risk2.lot")} value={form.lot} onChange={(lot) => onChange({ lot })} />
        </div>
      )}
      <RiskSummary source={source} />
      <div className={styles.actions}>
        <Button size="small" disabled={!hasStop} onClick={() => lines.clearSide(symbol, form.direction)}>
          {t("trade.risk2.deleteSl")}
        </Button>
        <Button size="small" onClick={() => lines.hide(symbol)}>
          {t("trade.risk2.reset")}
        </Button>
      </div>
    </>
  );
}

/** What the current direction would win and lose. It alone renders with the price. */
function RiskSummary({ source }: { source: TicketSource }) {
  const t = useT();
  const { symbol, form } = source;
  const now = useTicket(source);
  const result = sizeByRisk(form.direction, now);
  const { adjust, actualRisk, reward, lot, slPrice, tpPrice } = result;
  const level = (key: string, price: number | null) =>
    price === null ? "" : `${t(key)} ${price.toFixed(now.terms.digits)}`;

  useEffect(() => TradeLinesStore.getState().setTp(symbol, tpPrice), [symbol, tpPrice]);

  if (result.blocked && adjust !== "noSl")
    return (
      <p className={styles.warning} role="alert">
        ⚠ {t(`trade.risk2.${adjust}`)}
      </p>
    );
  const lots = <RiskSummaryRow label={t("trade.risk2.lot")} value={lot === null ? "—" : formatLot(lot)} />;
  if (adjust === "noSl")
    return (
      <div className={styles.summary}>
        <p className={styles.warning}>⚠ {t("trade.risk2.noSlActive")}</p>
        {lots}
      </div>
    );
  return (
    <div className={styles.summary}>
      <RiskSummaryRow
        label={t("trade.risk2.loss")}
        level={level("positions.sl", slPrice)}
        value={`-${formatAmount2(actualRisk)}`}
        cls={styles.loss}
      />
      <RiskSummaryRow
        label={t("trade.risk2.profit")}
        level={level("positions.tp", tpPrice)}
        value={reward === null ? "—" : `+${formatAmount2(reward)}`}
        cls={styles.gain}
      />
      {lots}
      {adjust !== "none" && <p className={styles.note}>{t(`trade.risk2.${adjust}Note`, noteValues(result))}</p>}
    </div>
  );
}

const noteValues = ({ lot, actualRisk, desiredRisk }: RiskLotResult) => ({
  lot: lot === null ? "—" : formatLot(lot),
  actual: formatAmount2(actualRisk),
  wanted: formatAmount2(desiredRisk),
});

interface RiskSummaryRowProps {
  label: string;
  /** The price at which it comes to this. */
  level?: string;
  value: string;
  cls?: string | undefined;
}

function RiskSummaryRow({ label, level, value, cls }: RiskSummaryRowProps) {
  return (
    <div className={styles.summaryRow}>
      <span>{label}</span>
      {level && <span className={styles.at}>{level}</span>}
      <b className={cls}>{value}</b>
    </div>
  );
}

import { RotateCcw, X } from "lucide-react";
import { useSwingsFor } from "../../../chart/swing-levels-store";
import { useT } from "../../../texts";
import {
  Button,
  formatLots,
  formatMoney,
  formatPrice,
  formatProfit,
  IconButton,
  NumberField,
  Segmented,
  typedText,
} from "../../../ui";
import ticket from "../../Ticket.module.css";
import { Warning } from "../../Warning";
import { type RiskLotResult, sizeByRisk } from "../maths/risk-lot";
import { firstGuideLines } from "../maths/stop-behind-swing";
import { LotField } from "./LotField";
import { moneySign } from "./order-prices";
import { faultBehind } from "./order-ticket";
import styles from "./RiskForm.module.css";
import { FORM_RULES, NO_LINES, type TicketForm, useTicketForm } from "./ticket-forms";
import { type TicketSource, ticketOf, useTicket } from "./use-ticket";

interface RiskFormProps {
  source: TicketSource;
  onChange: (patch: Partial<TicketForm>) => void;
}

/** The form for an order by risk: the lots are calculated from the risked money and the stop-loss line on the chart. */
export function RiskForm({ source, onChange }: RiskFormProps) {
  const t = useT();
  const { connection, prices } = source;
  const form = useTicketForm(source);
  const stop = form.direction === "long" ? "longSl" : "shortSl";
  const hasStop = form[stop] !== null;
  const isUnsized = prices((state) => state.moveValue === null) && hasStop;
  const money = prices(moneySign);
  const hasPrice = prices((state) => state.quote !== null);
  const swings = useSwingsFor(source);
  const isBehindSwings = prices(
    ({ quote }) => !quote || firstGuideLines(quote, swings, ticketOf(source).terms).isBehindSwings,
  );
  const showLines = () => {
    const { prices: now, terms } = ticketOf(source);
    if (!now.quote) return;
    const { longSl, shortSl } = firstGuideLines(now.quote, swings, terms);
    onChange({ longSl, shortSl, linesShown: true });
  };
  if (!form.linesShown)
    return (
      <div className={styles.start}>
        <Button fill disabled={!connection || !hasPrice} onClick={showLines}>
          {t("trade.risk2.showSl")}
        </Button>
        <p className={styles.hint}>{t(isBehindSwings ? "trade.risk2.showSlHint" : "trade.risk2.showSlHintAway")}</p>
      </div>
    );
  const inPercent = form.riskUnit === "percent";
  const riskField = inPercent ? "riskPercent" : "riskAmount";
  return (
    <>
      <div className={ticket.fields}>
        {isUnsized && <Warning text={t("trade.noMoveValue")} />}
        {!isUnsized && (
          <div className={ticket.row}>
            <span className={ticket.label} data-cut>
              {t("trade.risk2.riskLabel")}
            </span>
            <Segmented
              size="small"
              label={t("trade.risk2.riskLabel")}
              value={form.riskUnit}
              onChange={(riskUnit) => onChange({ riskUnit })}
              options={[
                { value: "percent", label: "%" },
                { value: "currency", label: money },
              ]}
            />
            <NumberField
              key={form.riskUnit}
              hideLabel
              label={t("trade.risk2.riskLabel")}
              value={form[riskField]}
              onChange={(typed) => onChange({ [riskField]: typedText(typed) })}
              {...FORM_RULES[riskField]}
              step={inPercent ? 0.1 : 1}
            />
          </div>
        )}
        <div className={ticket.row}>
          <span className={ticket.label} data-cut>
            {t("trade.risk2.rrLabel")}
          </span>
          <span className={styles.ratio}>1 :</span>
          <NumberField
            hideLabel
            label={t("trade.risk2.rrLabel")}
            value={form.rr}
            onChange={(typed) => onChange({ rr: typedText(typed) })}
            {...FORM_RULES.rr}
            step={0.1}
          />
        </div>
        {(isUnsized || !hasStop) && (
          <LotField label={t("trade.risk2.lot")} terms={ticketOf(source).terms} form={form} onChange={onChange} />
        )}
      </div>
      <div className={styles.summary}>
        <div className={styles.figures}>
          <RiskSummary source={source} />
        </div>
        <div className={styles.actions}>
          <IconButton
            label={t("trade.risk2.deleteSl")}
            icon={<X />}
            disabled={!hasStop}
            onClick={() => onChange({ [stop]: null })}
          />
          <IconButton label={t("trade.risk2.reset")} icon={<RotateCcw />} onClick={() => onChange(NO_LINES)} />
        </div>
      </div>
    </>
  );
}

/** Shows what an order in the chosen direction can win and lose. Only this part of the form renders with each price. */
function RiskSummary({ source }: { source: TicketSource }) {
  const t = useT();
  const now = useTicket(source);
  const result = sizeByRisk(now.form.direction, now);
  const { adjust, actualRisk, reward, lot, slPrice, tpPrice } = result;
  const level = (key: string, price: number | null) =>
    price === null ? "" : `${t(key)} ${formatPrice(price, now.terms.digits)}`;

  // Without a price, the stop's distance to it isn't known. The line below the form says that the price is missing.
  if (adjust === "slAtMarket" && now.prices.quote === null) return null;
  // Show nothing while the terminal is still finding out how much money a price move is worth. If that can't be found
  // out, the form already shows a warning.
  if (adjust === "noMoveValue" || (adjust === "noRisk" && now.prices.moveValue === undefined)) return null;
  if (result.blocked && adjust !== "noSl") {
    const typed = faultBehind(adjust, now);
    const missing = t(`trade.risk2.${adjust}`).replace("$", moneySign(now.prices));
    return <Warning text={typed?.fault ? t(typed.fault, typed.values) : missing} />;
  }
  const lots = <RiskSummaryRow label={t("trade.risk2.lot")} value={formatLots(lot)} />;
  if (adjust === "noSl")
    return (
      <>
        <Warning text={t("trade.risk2.noSlActive")} />
        {lots}
      </>
    );
  return (
    <>
      <RiskSummaryRow
        label={t("trade.risk2.loss")}
        level={level("positions.sl", slPrice)}
        value={formatMoney(actualRisk && -actualRisk)}
        cls={styles.loss}
      />
      <RiskSummaryRow
        label={t("trade.risk2.profit")}
        level={level("positions.tp", tpPrice)}
        value={formatProfit(reward)}
        cls={styles.gain}
      />
      {lots}
      {adjust !== "none" && <p className={ticket.warning}>{t(`trade.risk2.${adjust}Note`, noteValues(result))}</p>}
    </>
  );
}

const noteValues = ({ lot, actualRisk, desiredRisk }: RiskLotResult) => ({
  lot: formatLots(lot),
  actual: formatMoney(actualRisk),
  wanted: formatMoney(desiredRisk),
});

interface RiskSummaryRowProps {
  label: string;
  /** The name and price of the stop or target at which the order loses or wins `value`. */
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

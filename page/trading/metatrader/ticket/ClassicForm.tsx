import { useSwingsFor } from "../../../chart/swing-levels-store";
import { useT } from "../../../texts";
import styles from "../../Ticket.module.css";
import { LotField } from "./LotField";
import { SlTpEditor } from "./SlTpEditor";
import { type TicketForm, useTicketForm } from "./ticket-forms";
import { typedLots } from "./typed-lots";
import { type TicketSource, ticketOf } from "./use-ticket";

interface ClassicFormProps {
  source: TicketSource;
  onChange: (patch: Partial<TicketForm>) => void;
  /**
   * Called with the reason why a typed stop or target can't be used, or with null once there is no such reason. Send no
   * order while there is a reason.
   */
  onLost: (why: string | null) => void;
}

/** The form for an order whose lots the user types. A stop-loss and a take-profit are optional. */
export function ClassicForm({ source, onChange, onLost }: ClassicFormProps) {
  const t = useT();
  const { symbol, prices } = source;
  const form = useTicketForm(source);
  const levels = useSwingsFor(source);
  // Render again if the prices turn out to have another number of decimals.
  prices(() => ticketOf(source).terms.digits);
  const { terms } = ticketOf(source);
  return (
    <div className={styles.fields}>
      <LotField label={t("trade.lot")} terms={terms} form={form} onChange={onChange} />
      <SlTpEditor
        key={symbol}
        prices={prices}
        terms={terms}
        direction={form.direction}
        volume={typedLots(form, terms)}
        slPrice={form.sl}
        tpPrice={form.tp}
        onSlChange={(sl) => onChange({ sl })}
        onTpChange={(tp) => onChange({ tp })}
        allowSlCurrency
        levels={levels}
        onLost={onLost}
      />
    </div>
  );
}

import { SwingLevelsStore, swingLevelsOf } from "../../../chart/swing-levels-store";
import { useT } from "../../../texts";
import styles from "../../Ticket.module.css";
import { LotField } from "./LotField";
import { OrderDraftStore, orderDraftOf } from "./order-draft-store";
import { classicLot } from "./order-ticket";
import { SlTpEditor } from "./SlTpEditor";
import type { TicketForm } from "./ticket-forms";
import { type TicketSource, ticketOf } from "./use-ticket";

interface ClassicFormProps {
  source: TicketSource;
  onChange: (patch: Partial<TicketForm>) => void;
  /** Why a typed level comes to none: no order may go out while the screen shows something else. */
  onLost: (why: string | null) => void;
}

/** An order by hand: the lot, and a stop-loss and take-profit when wanted. */
export function ClassicForm({ source, onChange, onLost }: ClassicFormProps) {
  const t = useT();
  const { symbol, form, prices } = source;
  const draft = OrderDraftStore((state) => orderDraftOf(state, symbol));
  const levels = SwingLevelsStore((state) => swingLevelsOf(state, symbol));
  // Renders when the prices turn out to have other decimals.
  prices(() => ticketOf(source).terms.digits);
  const { terms } = ticketOf(source);
  const { setSl, setTp } = OrderDraftStore.getState();
  return (
    <div className={styles.fields}>
      <div className={styles.row}>
        <span className={styles.label} data-cut>
          {t("trade.lot")}
        </span>
        <LotField label={t("trade.lot")} terms={terms} value={form.lot} onChange={(lot) => onChange({ lot })} />
      </div>
      <SlTpEditor
        key={symbol}
        prices={prices}
        terms={terms}
        direction={form.direction}
        volume={classicLot(form, terms)}
        slPrice={draft.sl}
        tpPrice={draft.tp}
        onSlChange={(text) => setSl(symbol, text)}
        onTpChange={(text) => setTp(symbol, text)}
        allowSlCurrency
        levels={levels}
        onLost={onLost}
      />
    </div>
  );
}

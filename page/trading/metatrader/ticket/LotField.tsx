import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { roundToDigits } from "../../../state/numbers";
import { useT } from "../../../texts";
import { NumberField, typedText } from "../../../ui";
import ticket from "../../Ticket.module.css";
import { FORM_RULES, type TicketForm } from "./ticket-forms";
import { lotFault, lotStep } from "./typed-lots";

interface LotFieldProps {
  label: string;
  terms: SymbolTerms;
  form: TicketForm;
  onChange: (patch: Pick<TicketForm, "lot">) => void;
}

/** The field for the lots. Shows an error as soon as the typed lots are outside the account's limits. */
export function LotField({ label, terms, form, onChange }: LotFieldProps) {
  const t = useT();
  const fault = lotFault(form, terms);
  // If the typed lots are too small, the step is the missing difference. So the field's plus button leads to the
  // smallest lot that the account accepts.
  const missing = roundToDigits(terms.volumeMin - Number(form.lot), 8);
  return (
    <NumberField
      layout="inline"
      className={ticket.lot}
      label={label}
      value={form.lot}
      onChange={(typed) => onChange({ lot: typedText(typed) })}
      {...FORM_RULES.lot}
      step={missing > 0 ? missing : lotStep(terms)}
      error={fault && t(fault.fault, fault.values)}
    />
  );
}

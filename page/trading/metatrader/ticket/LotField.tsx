import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { roundToDigits } from "../../../state/numbers";
import { useT } from "../../../texts";
import { NumberField, typedText } from "../../../ui";
import { FORM_RULES, type TicketForm } from "./ticket-forms";
import { lotFault, lotStep } from "./typed-lots";

interface LotFieldProps {
  label: string;
  terms: SymbolTerms;
  form: TicketForm;
  onChange: (patch: Pick<TicketForm, "lot">) => void;
}

/** Shows the account's least or largest lot as soon as the typed lots are beyond it. */
export function LotField({ label, terms, form, onChange }: LotFieldProps) {
  const t = useT();
  const fault = lotFault(form, terms);
  // One step up from a lot that is too small leads to the least lot.
  const missing = roundToDigits(terms.volumeMin - Number(form.lot), 8);
  return (
    <NumberField
      hideLabel
      label={label}
      value={form.lot}
      onChange={(typed) => onChange({ lot: typedText(typed) })}
      {...FORM_RULES.lot}
      step={missing > 0 ? missing : lotStep(terms)}
      error={fault && t(fault.fault, fault.values)}
    />
  );
}

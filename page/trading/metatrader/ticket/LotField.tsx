import { finestLot } from "../../../state/accounts/symbols/symbol-maths";
import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { NumberField, typedText } from "../../../ui";
import { FORM_RULES } from "./ticket-forms";

interface LotFieldProps {
  label: string;
  terms: Pick<SymbolTerms, "volumeStep">;
  value: string;
  onChange: (text: string) => void;
}

export function LotField({ label, terms, value, onChange }: LotFieldProps) {
  const finest = finestLot(terms.volumeStep);
  return (
    <NumberField
      hideLabel
      label={label}
      value={value}
      onChange={(typed) => onChange(typedText(typed))}
      {...FORM_RULES.lot}
      step={finest}
    />
  );
}

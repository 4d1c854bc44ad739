import { finestLot } from "../../../state/accounts/symbols/symbol-maths";
import { NumberField, numberText } from "../../../ui";
import type { SymbolTerms } from "../maths/symbol-records";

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
      onChange={(typed) => onChange(numberText(typed))}
      min={0}
      step={finest}
    />
  );
}

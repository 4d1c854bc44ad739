import { NumberField } from "../../../ui";

interface LotFieldProps {
  label: string;
  value: string;
  onChange: (text: string) => void;
}

export const LotField = ({ label, value, onChange }: LotFieldProps) => (
  <NumberField hideLabel label={label} value={value} onChange={(_, text) => onChange(text)} min={0.01} step={0.01} />
);

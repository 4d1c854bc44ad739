import { useState } from "react";
import { useT } from "../../../texts";
import { Button } from "../../../ui";

interface ConfirmedButtonProps {
  label: string;
  hint: string;
  question: string;
  disabled?: boolean;
  onConfirm(): void;
}

/** A button that asks the user before it acts, because the action can't be undone. */
export function ConfirmedButton({ label, hint, question, disabled, onConfirm }: ConfirmedButtonProps) {
  const t = useT();
  const [isAsking, setAsking] = useState(false);
  if (!isAsking || disabled)
    return (
      <Button size="small" title={hint} disabled={disabled} onClick={() => setAsking(true)}>
        {label}
      </Button>
    );
  return (
    <>
      <span>{question}</span>
      {/* "No" comes first, so that a double click on the first button doesn't confirm the question. */}
      <Button size="small" onClick={() => setAsking(false)}>
        {t("makerLauf.nein")}
      </Button>
      <Button
        size="small"
        variant="danger"
        onClick={() => {
          setAsking(false);
          onConfirm();
        }}
      >
        {t("makerLauf.jaSofort")}
      </Button>
    </>
  );
}

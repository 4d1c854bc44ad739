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

/** Turns into a question first: what it does can't be taken back. */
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
      {/* Where the first button stood is the harmless answer: a double click must not close anything. */}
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

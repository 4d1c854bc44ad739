import { Info, X } from "lucide-react";
import { Button, IconButton, Popover } from "../../ui";
import { findIndicatorDef } from "../catalogue";
import { INDICATOR_EXPLANATIONS } from ".";
import styles from "./ExplanationButton.module.css";

interface Props {
  defId: string;
  /** Called when Escape closes the explanation, for example to close the dialog around it too. */
  onEscape?: () => void;
}

/** The "i" button beside an indicator's name. Explains what the indicator shows, how to read it, and its limits. */
export function ExplanationButton({ defId, onEscape }: Props) {
  if (!Object.hasOwn(INDICATOR_EXPLANATIONS, defId)) return null;
  const { was, berechnung, lesen, grenzen } = INDICATOR_EXPLANATIONS[defId] as (typeof INDICATOR_EXPLANATIONS)[string];
  const name = findIndicatorDef(defId)?.label ?? defId;
  return (
    <Popover
      label={name}
      align="end"
      className={styles.explanation}
      onEscape={onEscape}
      trigger={
        <Button
          variant="ghost"
          className={styles.button}
          aria-label={`Erklärung: ${name}`}
          title="Erklärung"
          icon={<Info />}
        />
      }
    >
      {(close) => (
        <>
          <header className={styles.header}>
            <h2>{name}</h2>
            <IconButton label="Schliessen" icon={<X />} onClick={close} />
          </header>
          <h3>Was zeigt er?</h3>
          <p>{was}</p>
          <h3>Wie wird er berechnet?</h3>
          <p>{berechnung}</p>
          <h3>Wie wird er üblicherweise gelesen?</h3>
          <ul>
            {lesen.map((sentence) => (
              <li key={sentence}>{sentence}</li>
            ))}
          </ul>
          <h3>Grenzen</h3>
          <p>{grenzen}</p>
          <p className={styles.note}>Erklärung, keine Handelsempfehlung. Kein Indikator sagt die Zukunft voraus.</p>
        </>
      )}
    </Popover>
  );
}

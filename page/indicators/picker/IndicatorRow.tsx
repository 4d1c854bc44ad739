import { Badge, Button } from "../../ui";
import type { IndicatorDefinition } from "../catalogue";
import { ExplanationButton } from "../explanations/ExplanationButton";
import { IndicatorStore } from "../indicator-store";
import styles from "./IndicatorPicker.module.css";

interface Props {
  panelId: string;
  definition: IndicatorDefinition;
  /** How many indicators of this type the chart has. */
  active: number;
  onExplanationEscape: () => void;
}

/** An indicator of the catalogue, with a button to add it to the chart. The user can add it any number of times. */
export function IndicatorRow({ panelId, definition, active, onExplanationEscape }: Props) {
  const { id, label, shortName, description, target } = definition;
  return (
    <li className={styles.row} aria-label={label}>
      <span className={styles.sign}>{shortName.slice(0, 3)}</span>
      <div className={styles.about}>
        <div className={styles.name}>
          <strong>{label}</strong>
          <Badge>{target === "overlay" ? "Chart" : "Pane"}</Badge>
          {active > 0 && <Badge tone="accent">{active}× aktiv</Badge>}
        </div>
        <p className={styles.description}>{description}</p>
      </div>
      <ExplanationButton defId={id} onEscape={onExplanationEscape} />
      <Button title="Hinzufuegen" onClick={() => IndicatorStore.getState().add(panelId, id)}>
        + Hinzufuegen
      </Button>
    </li>
  );
}

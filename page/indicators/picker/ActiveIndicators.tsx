import { Settings, Trash2 } from "lucide-react";
import { useT } from "../../texts";
import { Button, IconButton } from "../../ui";
import { type IndicatorInstance, IndicatorStore } from "../indicator-store";
import { instanceLabel } from "../instance-label";
import styles from "./IndicatorPicker.module.css";

interface Props {
  panelId: string;
  instances: readonly IndicatorInstance[];
  onEdit: (id: string) => void;
}

/** Lists the chart's indicators, with buttons to edit and remove them. */
export function ActiveIndicators({ panelId, instances, onEdit }: Props) {
  const t = useT();
  return (
    <section className={styles.active} aria-label="Aktive Indikatoren">
      <div className={styles.activeHead}>
        <h3>Aktive Indikatoren · {instances.length}</h3>
        {instances.length > 0 && (
          <Button
            size="small"
            title={t("indicators.alleEntfernenHinweis")}
            onClick={() => IndicatorStore.getState().clearPanel(panelId)}
          >
            Alle entfernen
          </Button>
        )}
      </div>
      {instances.length === 0 && <p className={styles.none}>Keine Indikatoren aktiv</p>}
      <ul className={styles.chips}>
        {instances.map((instance) => (
          <Chip key={instance.id} panelId={panelId} instance={instance} onEdit={onEdit} />
        ))}
      </ul>
    </section>
  );
}

function Chip({ panelId, instance, onEdit }: Omit<Props, "instances"> & { instance: IndicatorInstance }) {
  const { id } = instance;
  const { text, colour } = instanceLabel(instance);
  return (
    <li className={styles.chip} data-tooltip="Doppelklick fuer Einstellungen" onDoubleClick={() => onEdit(id)}>
      <span className={styles.dot} style={{ background: colour }} />
      {text}
      <IconButton size="small" label="Einstellungen" icon={<Settings />} onClick={() => onEdit(id)} />
      <IconButton
        size="small"
        label="Entfernen"
        icon={<Trash2 />}
        onClick={() => IndicatorStore.getState().remove(panelId, id)}
        onDoubleClick={(event) => event.stopPropagation()}
      />
    </li>
  );
}

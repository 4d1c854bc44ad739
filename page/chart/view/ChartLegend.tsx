import { Eye, EyeOff, X } from "lucide-react";
import { findIndicatorDef } from "../../indicators/catalogue";
import { type IndicatorInstance, IndicatorStore, useIndicators } from "../../indicators/indicator-store";
import { ChartToolsStore, QUICK_INDICATORS } from "../../state/workspace/chart-tools-store";
import { useT } from "../../texts";
import { classes, IconButton } from "../../ui";
import { indicatorEngine } from "../overlay-slots";
import styles from "./ChartLegend.module.css";

/** What is drawn besides the price. */
export function ChartLegend({ panelId }: { panelId: string }) {
  const quick = ChartToolsStore((state) => state.indicators);
  const own = useIndicators(panelId);
  const instances = indicatorEngine() ? own : [];
  if (quick.length + instances.length === 0) return null;
  return (
    <div className={styles.legend}>
      <span className={styles.title}>Indikatoren:</span>
      {quick.map((id) => (
        <span key={id} className={styles.chip}>
          <Colour of={QUICK_INDICATORS.find((indicator) => indicator.id === id)?.color} />
          {id.toUpperCase().replace("-", " ")}
        </span>
      ))}
      {instances.map((instance) => (
        <InstanceChip key={instance.id} panelId={panelId} instance={instance} />
      ))}
    </div>
  );
}

const FALLBACK_COLOUR = "#9aa4b2";

const Colour = ({ of: colour = FALLBACK_COLOUR }: { of?: string | undefined }) => (
  <span className={styles.colour} style={{ background: colour }} />
);

function InstanceChip({ panelId, instance }: { panelId: string; instance: IndicatorInstance }) {
  const t = useT();
  const { id, defId, colors, params, versteckt = false } = instance;
  const { toggleVersteckt, remove } = IndicatorStore.getState();
  const definition = findIndicatorDef(defId);
  const slot = definition?.slots[0];
  const values = definition?.params.slice(0, 2).map((param) => params[param.key] ?? param.default) ?? [];
  return (
    <span className={classes(styles.chip, versteckt && styles.hidden)}>
      <Colour of={slot && (colors[slot.key] ?? slot.defaultColor)} />
      <span className={styles.name}>
        {definition?.shortName ?? defId}
        {values.length > 0 && ` (${values.join(",")})`}
      </span>
      <IconButton
        size="small"
        label={t(versteckt ? "chart.indEinblenden" : "chart.indAusblenden")}
        icon={versteckt ? <EyeOff /> : <Eye />}
        onClick={() => toggleVersteckt(panelId, id)}
      />
      <IconButton size="small" label={t("chart.indEntfernen")} icon={<X />} onClick={() => remove(panelId, id)} />
    </span>
  );
}

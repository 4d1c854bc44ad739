import { Eye, EyeOff, X } from "lucide-react";
import { findIndicatorDef } from "../../indicators/catalogue";
import { type IndicatorInstance, IndicatorStore, useIndicators } from "../../indicators/indicator-store";
import { ChartToolsStore, QUICK_INDICATORS } from "../../state/workspace/chart-tools-store";
import { useT } from "../../texts";
import { classes, IconButton } from "../../ui";
import type { ChartOverlayProps } from "../contract";
import { useChartOverlays } from "../overlays";
import styles from "./ChartLegend.module.css";
import { ChartSlots } from "./ChartSlots";

/** What is drawn besides the price. */
export function ChartLegend({ chart }: { chart: ChartOverlayProps }) {
  const quick = ChartToolsStore((state) => state.indicators);
  const own = useIndicators(chart.panelId);
  const instances = useChartOverlays().indicators ? own : [];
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
        <InstanceChip key={instance.id} chart={chart} instance={instance} />
      ))}
      <ChartSlots place="legend" chart={chart} />
    </div>
  );
}

const FALLBACK_COLOUR = "#9aa4b2";

const Colour = ({ of: colour = FALLBACK_COLOUR }: { of?: string | undefined }) => (
  <span className={styles.colour} style={{ background: colour }} />
);

function InstanceChip({ chart, instance }: { chart: ChartOverlayProps; instance: IndicatorInstance }) {
  const t = useT();
  const { panelId, openDialog } = chart;
  const { id, defId, colors, params, versteckt = false } = instance;
  const { toggleVersteckt, remove } = IndicatorStore.getState();
  const openSettings = () => openDialog("indicatorSettings", id);
  const definition = findIndicatorDef(defId);
  const slot = definition?.slots[0];
  const values = definition?.params.slice(0, 2).map((param) => params[param.key] ?? param.default) ?? [];
  return (
    <span className={classes(styles.chip, versteckt && styles.hidden)}>
      <Colour of={slot && (colors[slot.key] ?? slot.defaultColor)} />
      <button
        type="button"
        className={styles.name}
        data-tooltip={t("chart.indDoppelklick")}
        onDoubleClick={openSettings}
        // A press of the keyboard comes as a click without a count.
        onClick={({ detail }) => detail === 0 && openSettings()}
      >
        {definition?.shortName ?? defId}
        {values.length > 0 && ` (${values.join(",")})`}
      </button>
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

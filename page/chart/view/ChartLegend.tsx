import { Eye, EyeOff, X } from "lucide-react";
import { type IndicatorInstance, IndicatorStore, useIndicators } from "../../indicators/indicator-store";
import { instanceLabel } from "../../indicators/instance-label";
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
  const { id, versteckt = false } = instance;
  const { toggleVersteckt, remove } = IndicatorStore.getState();
  const openSettings = () => openDialog("indicatorSettings", id);
  const { text, colour } = instanceLabel(instance);
  return (
    <span className={classes(styles.chip, versteckt && styles.hidden)}>
      <Colour of={colour} />
      <button
        type="button"
        className={styles.name}
        data-tooltip={t("chart.indDoppelklick")}
        onDoubleClick={openSettings}
        // A press of the keyboard comes as a click without a count.
        onClick={({ detail }) => detail === 0 && openSettings()}
      >
        {text}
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

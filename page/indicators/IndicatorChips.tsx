import { Eye, EyeOff, X } from "lucide-react";
import type { ChartOverlayProps } from "../chart/contract";
import styles from "../chart/view/ChartLegend.module.css";
import { useT } from "../texts";
import { classes, IconButton } from "../ui";
import { type IndicatorInstance, IndicatorStore, useIndicators } from "./indicator-store";
import { instanceLabel } from "./instance-label";

/** The panel's indicators as small labels with buttons, for the chart's legend. */
export const IndicatorChips = (chart: ChartOverlayProps) =>
  useIndicators(chart.panelId).map((instance) => <InstanceChip key={instance.id} chart={chart} instance={instance} />);

function InstanceChip({ chart, instance }: { chart: ChartOverlayProps; instance: IndicatorInstance }) {
  const t = useT();
  const { panelId, openDialog } = chart;
  const { id, versteckt = false } = instance;
  const { toggleVersteckt, remove } = IndicatorStore.getState();
  const openSettings = () => openDialog("indicatorSettings", id);
  const { text, colour } = instanceLabel(instance);
  return (
    <span className={classes(styles.chip, versteckt && styles.hidden)}>
      <span className={styles.colour} style={{ background: colour }} />
      <button
        type="button"
        className={styles.name}
        data-tooltip={t("chart.indDoppelklick")}
        onDoubleClick={openSettings}
        // The keyboard can't double-click, so open the settings on its single clicks, which have `detail` 0.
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

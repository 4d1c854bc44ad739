import { Unlink } from "lucide-react";
import { TIMEFRAME_CODES } from "../../state/prices/timeframes";
import { useLinkedTimeframe } from "../../state/workspace/panel-links";
import { useT } from "../../texts";
import { classes, IconButton } from "../../ui";
import type { ChartPanelModel } from "../contract";
import styles from "./ChartHeader.module.css";

/**
 * The timeframe buttons. A click gives the panel its own timeframe, even if the panel is in a link group. The last
 * button makes the panel follow its group again.
 */
export function Timeframes({ chart: { overlay, setTimeframe } }: { chart: ChartPanelModel }) {
  const t = useT();
  const { panelId, timeframe, group } = overlay;
  const { eigenstaendig, folgeGruppe } = useLinkedTimeframe(panelId, timeframe);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div role="group" aria-label={t("menu.chartTimeframe")} className={styles.timeframes}>
      {TIMEFRAME_CODES.map((code) => (
        <button
          key={code}
          type="button"
          aria-pressed={code === timeframe}
          className={classes(styles.timeframe, code === timeframe && styles.current)}
          onClick={() => setTimeframe(code)}
        >
          {code}
        </button>
      ))}
      {eigenstaendig && group !== "none" && (
        <IconButton label={t("chart.followGroup")} icon={<Unlink />} onClick={folgeGruppe} />
      )}
    </div>
  );
}

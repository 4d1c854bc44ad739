import { UnfoldHorizontal } from "lucide-react";
import { FUTURE_BARS_MAX, FUTURE_BARS_MIN } from "../../state/prices/timeframes";
import { useT } from "../../texts";
import { IconButton, Popover, RangeField } from "../../ui";
import { ChartPrefsStore, useFutureBars } from "../chart-prefs-store";
import type { ChartOverlayProps } from "../contract";
import styles from "./Widgets.module.css";

/** Lets the user set how many empty bars a chart has after its last candle, for drawings that reach into the future. */
export function FutureSpaceControl({ panelId }: ChartOverlayProps) {
  const t = useT();
  const count = useFutureBars(panelId);
  const label = t("chart.futureSpace");
  return (
    <Popover label={label} className={styles.menu} trigger={<IconButton label={label} icon={<UnfoldHorizontal />} />}>
      <RangeField
        label={label}
        hint={t("chart.futureSpaceHelp")}
        value={count}
        valueText={t("chart.futureSpaceCount", { count: String(count) })}
        min={FUTURE_BARS_MIN}
        max={FUTURE_BARS_MAX}
        onChange={(bars) => ChartPrefsStore.getState().setFutureBars(panelId, bars)}
      />
    </Popover>
  );
}

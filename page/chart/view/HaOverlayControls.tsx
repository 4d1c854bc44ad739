import { useT } from "../../texts";
import { RangeField, Select } from "../../ui";
import { ChartPrefsStore, type HaOverlay, type HaOverlayMode } from "../chart-prefs-store";
import styles from "./ChartHeader.module.css";

const MODES: readonly (readonly [HaOverlayMode, string])[] = [
  ["none", "chart.haOverlayNone"],
  ["realLine", "chart.haOverlayLine"],
  ["realCandles", "chart.haOverlayCandles"],
];

/** Lets the user choose whether and how a Heikin-Ashi chart also shows the real prices. */
export function HaOverlayControls({ panelId, overlay }: { panelId: string; overlay: Readonly<HaOverlay> }) {
  const t = useT();
  const { setHaOverlayMode, setHaOverlayOpacity } = ChartPrefsStore.getState();
  return (
    <>
      <Select
        hideLabel
        label={t("chart.haOverlay")}
        title={t("chart.haOverlay")}
        value={overlay.mode}
        onChange={(mode) => setHaOverlayMode(panelId, mode)}
        options={MODES.map(([value, key]) => ({ value, label: t(key) }))}
      />
      {overlay.mode === "realCandles" && (
        <RangeField
          hideLabel
          className={styles.opacity}
          label={t("chart.haOverlayOpacity")}
          min={5}
          max={100}
          value={Math.round(overlay.opacity * 100)}
          onChange={(percent) => setHaOverlayOpacity(panelId, percent / 100)}
          valueText={`${Math.round(overlay.opacity * 100)}%`}
        />
      )}
    </>
  );
}

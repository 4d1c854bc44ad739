import { CircleQuestionMark, LocateFixed, Minus, Pause, Play, Plus } from "lucide-react";
import { useT } from "../../../texts";
import { formatPercent, IconButton, Select } from "../../../ui";
import type { Heatmap, HeatmapFacts } from "../heatmap";
import type { HeatmapViewPrefs } from "../view/heatmap-view";
import { formatWindowLabel, matchSpanPreset } from "../view/span-presets";
import styles from "./Heatmap.module.css";

/** Explains what the mouse and the wheel do on a heatmap. */
export function HeatmapControlsHint() {
  const t = useT();
  return <IconButton label={t("liqmap.panHint")} icon={<CircleQuestionMark />} />;
}

interface PresetProps {
  spanMs: number;
  /** The lengths of the visible period that the user can choose, in minutes. */
  presets: readonly number[];
  onChange(minutes: number): void;
}

/** Selects how much time the heatmap shows. A length that isn't a preset is listed first. */
export function SpanPresetSelect({ spanMs, presets, onChange }: PresetProps) {
  const t = useT();
  const value = matchSpanPreset(spanMs, presets);
  const free = `~${formatWindowLabel(Math.max(1, Math.round(spanMs / 60_000)), t)}`;
  return (
    <Select
      label={t("liqmap.presetTip")}
      hideLabel
      title={t("liqmap.presetTip")}
      value={value}
      onChange={(minutes) => minutes > 0 && onChange(minutes)}
      options={[
        ...(value < 0 ? [{ value: -1, label: free }] : []),
        ...presets.map((minutes) => ({ value: minutes, label: formatWindowLabel(minutes, t) })),
      ]}
    />
  );
}

/** A button that returns to the present and to the automatic price range. Hidden while the view follows both. */
export function ResetViewButton({ view, onReset }: { view: HeatmapViewPrefs; onReset(): void }) {
  const t = useT();
  if (view.followTime && view.autoPrice) return null;
  return <IconButton label={t("liqmap.resetView")} icon={<LocateFixed />} onClick={onReset} />;
}

interface Props {
  heatmap: Pick<Heatmap, "zoomPrice" | "reset" | "applyPreset" | "togglePause">;
  facts: HeatmapFacts;
  presets: readonly number[];
}

/** The controls for the view of an order book's heatmap: price range, length of the visible period, and pause. */
export function ViewTools({ heatmap, facts, presets }: Props) {
  const t = useT();
  const { spanMs, isPaused, halfRangePct } = facts;
  return (
    <>
      <IconButton label={t("liqmap.zoomOut")} icon={<Minus />} onClick={() => heatmap.zoomPrice("wider")} />
      <span className={styles.range}>±{formatPercent(halfRangePct, (halfRangePct ?? 0) < 1 ? 2 : 1)}</span>
      <IconButton label={t("liqmap.zoomIn")} icon={<Plus />} onClick={() => heatmap.zoomPrice("narrower")} />
      <ResetViewButton view={facts} onReset={() => heatmap.reset()} />
      <SpanPresetSelect spanMs={spanMs} presets={presets} onChange={(minutes) => heatmap.applyPreset(minutes)} />
      <IconButton
        label={t(isPaused ? "liqmap.resume" : "liqmap.pause")}
        icon={isPaused ? <Play /> : <Pause />}
        pressed={isPaused}
        onClick={() => heatmap.togglePause()}
      />
    </>
  );
}

import { useEffect, useState } from "react";
import { useT } from "../../texts";
import { Button, Checkbox, ColorField, MovableDialog, RadioGroup, Section, Select } from "../../ui";
import {
  type ChartDesign,
  type ChartDesignScope,
  ChartDesignStore,
  useEffectiveChartDesign,
} from "../chart-design-store";
import type { FullChartDesign } from "../chart-look";
import type { ChartDialogProps } from "../overlays";
import styles from "./ChartSettingsDialog.module.css";

/** The dialog for the look of a chart. The chart shows every change at once, but only "apply" stores the changes. */
export function ChartSettingsDialog({ open, panelId, look, onClose }: ChartDialogProps) {
  // Keep the choice while the dialog is closed, because a user who styles all charts will probably do so again.
  const [scope, setScope] = useState<ChartDesignScope>("this");
  if (!open) return null;
  return <Editor panelId={panelId} shown={look.design} scope={scope} setScope={setScope} onClose={onClose} />;
}

interface EditorProps {
  panelId: string;
  /** The chart's current look, including defaults. */
  shown: FullChartDesign;
  scope: ChartDesignScope;
  setScope: (scope: ChartDesignScope) => void;
  onClose: () => void;
}

const WIDTHS = [1, 2, 3, 4].map((value) => ({ value, label: `${value} px` }));

type ColorName = "background" | "axisColor" | "crosshairColor" | "bull" | "bullWick" | "bear" | "bearWick";

function Editor({ panelId, shown, scope, setScope, onClose }: EditorProps) {
  const t = useT();
  const stored = useEffectiveChartDesign(panelId);
  const [edits, setEdits] = useState<ChartDesign>(stored);
  const preview = (design: ChartDesign) => {
    setEdits(design);
    ChartDesignStore.getState().setVorschau(panelId, design);
  };
  const change = (changed: ChartDesign) => preview({ ...edits, ...changed });
  // End the preview whenever the dialog closes, also if the whole chart is closed.
  useEffect(() => () => ChartDesignStore.getState().setVorschau(panelId, null), [panelId]);

  const apply = () => {
    const { apply, reset } = ChartDesignStore.getState();
    if (Object.keys(edits).length > 0) apply(panelId, edits, scope);
    else if (edits !== stored) reset(panelId, scope);
    onClose();
  };
  const color = (name: ColorName, fallback = "#000000") => (
    <ColorField
      label={t(`chartSettings.${name}`)}
      value={shown[name]}
      fallback={fallback}
      onChange={(value) => change({ [name]: value })}
    />
  );
  return (
    <MovableDialog
      open
      onClose={onClose}
      dismiss="anywhere"
      positionId="chart-einstellungen"
      dragHint={t("fenster.ziehenHint")}
      title={t("chartSettings.title")}
      closeLabel={t("chartSettings.cancel")}
      footer={
        <>
          <Button variant="ghost" onClick={() => preview({})}>
            {t("chartSettings.reset")}
          </Button>
          <Button onClick={onClose}>{t("chartSettings.cancel")}</Button>
          <Button variant="primary" onClick={apply}>
            {t("chartSettings.apply")}
          </Button>
        </>
      }
    >
      <Section title={t("chartSettings.sectionGeneral")}>
        <div className={styles.fields}>
          <Checkbox
            label={t("chartSettings.grid")}
            checked={shown.showGrid}
            onChange={(showGrid) => change({ showGrid })}
          />
          <Checkbox
            label={t("chartSettings.watermark")}
            checked={shown.watermark}
            onChange={(watermark) => change({ watermark })}
          />
          {color("background")}
          {color("axisColor", "#2b2f38")}
          {color("crosshairColor", "#9aa4b2")}
          <Select
            layout="inline"
            label={t("chartSettings.crosshairWidth")}
            value={shown.crosshairWidth}
            onChange={(crosshairWidth) => change({ crosshairWidth })}
            options={WIDTHS}
          />
        </div>
      </Section>
      <Section title={t("chartSettings.sectionCandles")}>
        <div className={styles.fields}>
          {color("bull")}
          {color("bullWick")}
          {color("bear")}
          {color("bearWick")}
        </div>
      </Section>
      <Section title={t("chartSettings.scope")}>
        <RadioGroup
          label={t("chartSettings.scope")}
          value={scope}
          onChange={setScope}
          options={[
            { value: "this", label: t("chartSettings.scopeThis") },
            { value: "all", label: t("chartSettings.scopeAll") },
            { value: "global", label: t("chartSettings.scopeGlobal") },
          ]}
        />
      </Section>
    </MovableDialog>
  );
}

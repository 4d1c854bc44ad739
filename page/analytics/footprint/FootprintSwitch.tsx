import { Footprints as FootprintIcon } from "lucide-react";
import type { ChartOverlayProps } from "../../chart/contract";
import { OverlaySwitch } from "../../controls/OverlaySwitch";
import { useT } from "../../texts";
import { FootprintStore, useFootprintSettings } from "./footprint-store";

export function FootprintSwitch({ panelId }: ChartOverlayProps) {
  const t = useT();
  return (
    <OverlaySwitch
      label={t("chart.footprint.toggleLabel")}
      icon={<FootprintIcon />}
      title={t("chart.footprint.toggleTitle")}
      on={useFootprintSettings(panelId).enabled}
      onToggle={() => FootprintStore.getState().toggle(panelId)}
    />
  );
}

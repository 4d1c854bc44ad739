import { RotateCw } from "lucide-react";
import type { ChartOverlayProps } from "../../chart/contract";
import { OverlaySwitch } from "../../controls/OverlaySwitch";
import { useT } from "../../texts";
import { useZyklusEnabled, ZyklusStore } from "../overlays/switch-stores";

export function BitcoinCycleSwitch({ panelId }: ChartOverlayProps) {
  const t = useT();
  return (
    <OverlaySwitch
      label={t("zyklus.toggleLabel")}
      icon={<RotateCw />}
      title={t("zyklus.toggleTitle")}
      on={useZyklusEnabled(panelId)}
      onToggle={() => ZyklusStore.getState().toggle(panelId)}
    />
  );
}

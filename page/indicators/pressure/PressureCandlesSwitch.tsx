import { ChartCandlestick } from "lucide-react";
import type { ChartOverlayProps } from "../../chart/contract";
import { OverlaySwitch } from "../../controls/OverlaySwitch";
import { useT } from "../../texts";
import { DruckKerzenStore, useDruckKerzenEnabled } from "../overlays/switch-stores";

export function PressureCandlesSwitch({ panelId }: ChartOverlayProps) {
  const t = useT();
  return (
    <OverlaySwitch
      label={t("druckKerzen.toggleLabel")}
      icon={<ChartCandlestick />}
      title={t("druckKerzen.toggleTitle")}
      on={useDruckKerzenEnabled(panelId)}
      onToggle={() => DruckKerzenStore.getState().toggle(panelId)}
    />
  );
}

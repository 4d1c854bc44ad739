import { CircleDot } from "lucide-react";
import type { ChartOverlayProps } from "../../chart/contract";
import { OverlayNote, OverlaySetting, OverlaySwitch } from "../../controls/OverlaySwitch";
import { useT } from "../../texts";
import { formatUsdShort, Segmented } from "../../ui";
import { LIQ_BLASEN_MIN_USD_OPTIONS, LiqBlasenStore, useLiqBlasenSettings } from "../overlays/liq-blasen-store";

export function LiqBubblesSwitch({ panelId }: ChartOverlayProps) {
  const t = useT();
  const { enabled, minUsd } = useLiqBlasenSettings(panelId);
  const { toggle, setMinUsd } = LiqBlasenStore.getState();
  return (
    <OverlaySwitch
      label={t("liqBlasen.toggleLabel")}
      icon={<CircleDot />}
      title={t("liqBlasen.toggleTitle")}
      on={enabled}
      onToggle={() => toggle(panelId)}
      menuTitle={t("liqBlasen.settingsOpen")}
    >
      {(close) => (
        <>
          <OverlaySetting name={t("liqBlasen.minLabel")}>
            <Segmented
              label={t("liqBlasen.minLabel")}
              value={minUsd}
              onChange={(usd) => {
                setMinUsd(panelId, usd);
                close();
              }}
              options={LIQ_BLASEN_MIN_USD_OPTIONS.map((usd) => ({
                value: usd,
                label: usd === 0 ? t("liqBlasen.minAll") : formatUsdShort(usd),
              }))}
            />
          </OverlaySetting>
          <OverlayNote>{t("liqBlasen.hint")}</OverlayNote>
        </>
      )}
    </OverlaySwitch>
  );
}

import { Users } from "lucide-react";
import type { ChartOverlayProps } from "../../chart/contract";
import { OverlayNote, OverlaySetting, OverlaySwitch } from "../../controls/OverlaySwitch";
import { useT } from "../../texts";
import { Button, Checkbox, formatUsdShort, RadioGroup } from "../../ui";
import {
  POSITIONEN_LEVERAGES,
  POSITIONEN_MIN_USD_OPTIONS,
  type PositionenArt,
  type PositionenFilter,
  PositionenStore,
  usePositionenSettings,
} from "../overlays/positionen-store";

const KINDS: readonly PositionenArt[] = ["echt", "geschaetzt"];

export function LargePositionsSwitch({ panelId }: ChartOverlayProps) {
  const t = useT();
  const settings = usePositionenSettings(panelId);
  const { toggle, setFilter, toggleHebel, setArt } = PositionenStore.getState();
  return (
    <OverlaySwitch
      label={t("positionen.toggleLabel")}
      icon={<Users />}
      title={t("positionen.toggleTitle")}
      on={settings.enabled}
      onToggle={() => toggle(panelId)}
      menuTitle={t("positionen.settingsOpen")}
    >
      <OverlaySetting name={t("positionen.groesse")}>
        <RadioGroup<PositionenFilter>
          label={t("positionen.groesse")}
          value={settings.filter}
          onChange={(filter) => setFilter(panelId, filter)}
          options={[
            { value: "institutionell", label: t("positionen.nurInst") },
            { value: "gross", label: t("positionen.abGross") },
            ...POSITIONEN_MIN_USD_OPTIONS.map((usd) => ({
              value: usd,
              label: t("positionen.abSumme", { summe: formatUsdShort(usd) }),
            })),
          ]}
        />
      </OverlaySetting>
      <OverlaySetting name={t("positionen.hebel")}>
        {POSITIONEN_LEVERAGES.map((leverage) => (
          <Button
            key={leverage}
            size="small"
            pressed={settings.hebel.includes(leverage)}
            onClick={() => toggleHebel(panelId, leverage)}
          >
            {leverage}x
          </Button>
        ))}
      </OverlaySetting>
      <OverlaySetting name={t("positionen.art")}>
        {KINDS.map((kind) => (
          <Checkbox
            key={kind}
            label={t(`positionen.${kind}`)}
            checked={settings[kind]}
            onChange={(on) => setArt(panelId, kind, on)}
          />
        ))}
      </OverlaySetting>
      <OverlayNote>{t("positionen.hint")}</OverlayNote>
    </OverlaySwitch>
  );
}

import { ChartBarBig } from "lucide-react";
import type { ChartOverlayProps } from "../../chart/contract";
import { OverlayNote, OverlaySetting, OverlaySwitch } from "../../controls/OverlaySwitch";
import { useT } from "../../texts";
import { Checkbox, RadioGroup, Segmented } from "../../ui";
import {
  PROFILE_BEREICH_OPTIONS,
  PROFILE_OPACITY_OPTIONS,
  PROFILE_WIDTH_OPTIONS,
  ProfileOverlayStore,
  useProfileOverlaySettings,
} from "./profile-store";

const SIDES = ["rechts", "links"] as const;

export function ProfileSwitch({ panelId }: ChartOverlayProps) {
  const t = useT();
  const { enabled, bereich, breitePct, deckkraft, seite, ...shown } = useProfileOverlaySettings(panelId);
  const { toggle, setzen } = ProfileOverlayStore.getState();
  const lines = [
    ["zeigePoc", "POC"],
    ["zeigeVah", "VAH"],
    ["zeigeVal", "VAL"],
    ["zeigeVa", t("profilOverlay.valueArea")],
  ] as const;
  return (
    <OverlaySwitch
      label={t("profilOverlay.toggleLabel")}
      icon={<ChartBarBig />}
      title={t("profilOverlay.toggleTitle")}
      on={enabled}
      onToggle={() => toggle(panelId)}
      menuTitle={t("profilOverlay.settingsOpen")}
    >
      <OverlaySetting name={t("profilOverlay.bereich")}>
        <RadioGroup
          look="row"
          label={t("profilOverlay.bereich")}
          value={bereich}
          onChange={(value) => setzen(panelId, { bereich: value })}
          options={PROFILE_BEREICH_OPTIONS.map((value) => ({ value, label: t(`profilOverlay.bereich_${value}`) }))}
        />
      </OverlaySetting>
      <OverlaySetting name={t("profilOverlay.linien")}>
        {lines.map(([field, label]) => (
          <Checkbox
            key={field}
            label={label}
            checked={shown[field]}
            onChange={(checked) => setzen(panelId, { [field]: checked })}
          />
        ))}
      </OverlaySetting>
      <OverlaySetting name={t("profilOverlay.breite")}>
        <Segmented
          label={t("profilOverlay.breite")}
          value={breitePct}
          onChange={(value) => setzen(panelId, { breitePct: value })}
          options={PROFILE_WIDTH_OPTIONS.map((value) => ({ value, label: `${value} %` }))}
        />
      </OverlaySetting>
      <OverlaySetting name={t("profilOverlay.deckkraft")}>
        <Segmented
          label={t("profilOverlay.deckkraft")}
          value={deckkraft}
          onChange={(value) => setzen(panelId, { deckkraft: value })}
          options={PROFILE_OPACITY_OPTIONS.map((value) => ({ value, label: `${Math.round(value * 100)} %` }))}
        />
      </OverlaySetting>
      <OverlaySetting name={t("profilOverlay.seite")}>
        <Segmented
          label={t("profilOverlay.seite")}
          value={seite}
          onChange={(value) => setzen(panelId, { seite: value })}
          options={SIDES.map((value) => ({ value, label: t(`profilOverlay.seite_${value}`) }))}
        />
      </OverlaySetting>
      <OverlayNote>{t("profilOverlay.hint")}</OverlayNote>
    </OverlaySwitch>
  );
}

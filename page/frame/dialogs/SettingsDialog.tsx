import { useEffect, useState } from "react";
import { DEFAULT_FORMATIONS_COLOUR, type PositionLabelFields, SettingsStore } from "../../state/settings-store";
import { LANGUAGE_NAMES, SUPPORTED_LANGUAGES, useT } from "../../texts";
import { setLeverageAcknowledged } from "../../trading/crypto/risk/risk-acknowledgements";
import { Button, Checkbox, ColorField, FormRow, MovableDialog, RadioGroup, Section, Segmented, Select } from "../../ui";
import type { ShellDialogProps } from "../shell-store";
import styles from "./SettingsDialog.module.css";
import { ThemeEditor } from "./ThemeEditor";

const LABEL_FIELDS: readonly (keyof PositionLabelFields)[] = ["menge", "gv", "hebel", "einstieg"];

/** Every change is saved immediately, so the dialog needs no buttons for saving or cancelling. */
export function SettingsDialog({ open, onClose }: ShellDialogProps) {
  const t = useT();
  return (
    <MovableDialog
      open={open}
      onClose={onClose}
      title={t("settings.title")}
      closeLabel={t("settings.close")}
      size="large"
      className={styles.settings}
      footer={<Button onClick={onClose}>{t("settings.close")}</Button>}
    >
      <General />
      <Appearance />
      <Trading />
      <Chart />
      <Advanced open={open} />
      <p>{t("settings.hotkeyHint")}</p>
    </MovableDialog>
  );
}

function General() {
  const t = useT();
  const { locale, setLocale, experienceLevel, setExperienceLevel } = SettingsStore();
  return (
    <Section title={t("settings.sectionGeneral")}>
      <FormRow label={t("settings.language")}>
        <Select
          label={t("settings.language")}
          hideLabel
          value={locale}
          onChange={setLocale}
          options={SUPPORTED_LANGUAGES.map((value) => ({ value, label: LANGUAGE_NAMES[value] }))}
        />
      </FormRow>
      <FormRow label={t("settings.experienceLevel")}>
        <RadioGroup
          look="cards"
          label={t("settings.experienceLevel")}
          value={experienceLevel}
          onChange={setExperienceLevel}
          options={[
            { value: "beginner", label: t("settings.expBeginner"), hint: t("settings.expBeginnerHint") },
            { value: "intermediate", label: t("settings.expIntermediate"), hint: t("settings.expIntermediateHint") },
            { value: "pro", label: t("settings.expPro"), hint: t("settings.expProHint") },
          ]}
        />
      </FormRow>
    </Section>
  );
}

function Appearance() {
  const t = useT();
  const { theme, setTheme, density, setDensity } = SettingsStore();
  return (
    <Section title={t("settings.sectionAppearance")}>
      <FormRow label={t("settings.theme")}>
        <Segmented
          label={t("settings.theme")}
          value={theme}
          onChange={setTheme}
          options={[
            { value: "dark", label: t("menu.themeDark") },
            { value: "light", label: t("menu.themeLight") },
            { value: "custom", label: t("menu.themeCustom") },
          ]}
        />
      </FormRow>
      {theme === "custom" && <ThemeEditor />}
      <FormRow label={t("settings.density")}>
        <Segmented
          label={t("settings.density")}
          value={density}
          onChange={setDensity}
          options={[
            { value: "compact", label: t("menu.densityCompact") },
            { value: "normal", label: t("menu.densityNormal") },
            { value: "large", label: t("menu.densityLarge") },
            { value: "extra-large", label: t("menu.densityExtraLarge") },
            { value: "xxl", label: t("menu.densityXxl") },
          ]}
        />
      </FormRow>
    </Section>
  );
}

function Trading() {
  const t = useT();
  const settings = SettingsStore();
  const [reset, setReset] = useState(false);
  const stored = Object.keys(settings.leverageAckDismissed).length > 0;
  const resetNotices = () => {
    settings.resetLeverageAckDismissed();
    setLeverageAcknowledged(false);
    setReset(true);
  };
  return (
    <Section title={t("settings.sectionTrading")}>
      <FormRow label={t("settings.tradeMode")}>
        <RadioGroup
          look="cards"
          label={t("settings.tradeMode")}
          value={settings.tradeMode}
          onChange={settings.setTradeMode}
          options={[
            { value: "risk", label: t("settings.tradeModeRisk") },
            { value: "classic", label: t("settings.tradeModeClassic") },
          ]}
        />
      </FormRow>
      <FormRow label={t("settings.orderMoveConfirmTitle")}>
        <Checkbox
          label={t("settings.orderMoveConfirmLabel")}
          checked={settings.cryptoOrderMoveConfirm}
          onChange={settings.setCryptoOrderMoveConfirm}
        />
      </FormRow>
      <FormRow
        label={t("settings.leverageAckTitle")}
        hint={
          <>
            {t("settings.leverageAckHint")}
            {(reset || stored) && <p>{t(reset ? "settings.leverageAckResetDone" : "settings.leverageAckStored")}</p>}
          </>
        }
      >
        <Button onClick={resetNotices}>{t("settings.leverageAckReset")}</Button>
      </FormRow>
    </Section>
  );
}

function Chart() {
  const t = useT();
  const settings = SettingsStore();
  return (
    <Section title={t("settings.sectionChart")}>
      <FormRow label={t("settings.posSchild")} hint={t("settings.posSchildHint")}>
        <Segmented
          label={t("settings.posSchild")}
          value={settings.positionsSchildOrt}
          onChange={settings.setPositionsSchildOrt}
          options={(["links", "rechts", "beide"] as const).map((value) => ({
            value,
            label: t(`settings.posSchild_${value}`),
          }))}
        />
        {LABEL_FIELDS.map((field) => (
          <Checkbox
            key={field}
            label={t(`settings.posSchildFeld_${field}`)}
            checked={settings.positionsSchildFelder[field]}
            onChange={(shown) => settings.setPositionsSchildFeld(field, shown)}
          />
        ))}
      </FormRow>
      <div className={styles.checks}>
        <Checkbox
          label={t("settings.newsKleine")}
          hint={t("settings.newsKleineHint")}
          checked={settings.newsAuchKleine}
          onChange={settings.setNewsAuchKleine}
        />
        <Checkbox
          label={t("settings.watermark")}
          hint={t("settings.watermarkHint")}
          checked={settings.watermarkVisible}
          onChange={settings.setWatermarkVisible}
        />
      </div>
      <FormRow label={t("settings.magnetSnap")} hint={t("settings.magnetSnapHint")}>
        <Segmented
          label={t("settings.magnetSnap")}
          value={settings.magnetModus}
          onChange={settings.setMagnetModus}
          options={[
            { value: "aus", label: t("toolbar.magnetOff") },
            { value: "schwach", label: t("toolbar.magnetWeak") },
            { value: "stark", label: t("toolbar.magnetStrong") },
          ]}
        />
      </FormRow>
      <FormRow label={t("settings.formationsFarbe")} hint={t("settings.formationsFarbeHint")}>
        <ColorField
          label={t("settings.formationsFarbe")}
          hideLabel
          value={settings.formationsFarbe}
          onChange={settings.setFormationsFarbe}
        />
        <Button size="small" onClick={() => settings.setFormationsFarbe(DEFAULT_FORMATIONS_COLOUR)}>
          {t("settings.formationsFarbeReset")}
        </Button>
      </FormRow>
    </Section>
  );
}

/** The systems on which the program can start automatically at login. */
const SYSTEMS = new Map([
  ["win32", "Windows"],
  ["darwin", "macOS"],
]);

/**
 * The section with the autostart switch. The operating system manages the autostart and may not apply a change, so the
 * switch shows what the system reports.
 */
function Advanced({ open }: { open: boolean }) {
  const t = useT();
  const [autostart, setAutostart] = useState<boolean | null>(null);
  const read = () =>
    window.terminal?.autostart.get().then(
      (on) => typeof on === "boolean" && setAutostart(on),
      () => {},
    );
  // Read the autostart setting whenever the dialog opens, because the user can also change it in the system's settings.
  useEffect(() => void (open && read()), [open]);
  const change = async (on: boolean) => {
    setAutostart(on);
    const matches = await window.terminal?.autostart.set(on).catch(() => false);
    if (matches !== true) void read();
  };
  const system = SYSTEMS.get(window.terminal?.platform ?? "");
  if (!system || autostart === null) return null;
  return (
    <Section title={t("settings.sectionAdvanced")}>
      <Checkbox label={t("settings.autostart", { system })} checked={autostart} onChange={(on) => void change(on)} />
    </Section>
  );
}

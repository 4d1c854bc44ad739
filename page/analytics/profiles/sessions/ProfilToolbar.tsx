import { RotateCcw } from "lucide-react";
import { HorizontalLineIcon, RectangleIcon } from "../../../controls/toolbar-icons";
import { useT } from "../../../texts";
import { Button, IconButton, NumberField, PanelToolbar, Segmented, ToolbarSeparator } from "../../../ui";
import styles from "./Profil.module.css";
import type { ProfilMode } from "./session-texts";

export const PROFIL_MODES: readonly ProfilMode[] = ["tag", "woche", "sitzung", "composite"];
export const PROFIL_DAY_OPTIONS = [3, 5, 7, 14] as const;

export interface ProfilChoice {
  mode: ProfilMode;
  days: (typeof PROFIL_DAY_OPTIONS)[number];
  /** The hours of a session, in UTC. If `to` is smaller than `from`, the session ends on the next day. */
  from: number;
  to: number;
}

/** What a press on the profiles draws in the charts: a line or a range. */
export type ProfilTool = "linie" | "bereich";

interface Props {
  choice: ProfilChoice;
  onChoice(choice: ProfilChoice): void;
  tool: ProfilTool | null;
  onTool(tool: ProfilTool | null): void;
  /** Returns to the automatic price range. Null while the range is automatic. */
  onReset: (() => void) | null;
}

export function ProfilToolbar({ choice, onChoice, tool, onTool, onReset }: Props) {
  const t = useT();
  const { mode, days, from, to } = choice;
  const tools = [
    { name: "linie", icon: <HorizontalLineIcon />, label: "profil.werkzeugLinie", title: "profil.werkzeugLinieTitel" },
    { name: "bereich", icon: <RectangleIcon />, label: "profil.werkzeugBereich", title: "profil.werkzeugBereichTitel" },
  ] as const;
  return (
    <PanelToolbar label={t("profil.titel")}>
      <Segmented
        size="small"
        label={t("profil.titel")}
        value={mode}
        onChange={(next) => onChoice({ ...choice, mode: next })}
        options={PROFIL_MODES.map((value) => ({ value, label: t(`profil.modus.${value}`) }))}
      />
      {mode !== "composite" && (
        <Segmented
          size="small"
          label={t("profil.tageKurz")}
          value={days}
          onChange={(next) => onChoice({ ...choice, days: next })}
          options={PROFIL_DAY_OPTIONS.map((value) => ({ value, label: `${value}${t("profil.tageKurz")}` }))}
        />
      )}
      {mode === "sitzung" && (
        <span className={styles.hours}>
          {t("profil.sitzungUtc")}
          <Hour
            label={t("profil.von")}
            value={from}
            least={0}
            onChange={(hour) => onChoice({ ...choice, from: hour })}
          />
          –
          <Hour label={t("profil.bis")} value={to} least={1} onChange={(hour) => onChoice({ ...choice, to: hour })} />
        </span>
      )}
      <IconButton
        label={t("profil.zuruecksetzen")}
        icon={<RotateCcw />}
        disabled={!onReset}
        onClick={() => onReset?.()}
      />
      <ToolbarSeparator />
      {tools.map(({ name, icon, label, title }) => (
        <Button
          key={name}
          variant="ghost"
          icon={icon}
          title={t(title)}
          aria-label={t(label)}
          pressed={tool === name}
          onClick={() => onTool(tool === name ? null : name)}
        >
          <span className={styles.word}>{t(label)}</span>
        </Button>
      ))}
    </PanelToolbar>
  );
}

interface HourProps {
  label: string;
  value: number;
  least: 0 | 1;
  onChange(hour: number): void;
}

const Hour = ({ label, value, least, onChange }: HourProps) => (
  <NumberField
    className={styles.hour}
    label={label}
    hideLabel
    value={value}
    min={least}
    max={least + 23}
    decimals={0}
    onChange={(typed) => typed.is === "number" && onChange(typed.value)}
  />
);

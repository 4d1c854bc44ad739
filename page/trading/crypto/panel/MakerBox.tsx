import { useState } from "react";
import { useT } from "../../../texts";
import { Button, Checkbox, classes, NumberField, Select } from "../../../ui";
import { Warning } from "../../Warning";
import { OpeningRunLines } from "../maker/RunLines";
import { MAKER_ENTRY_LIMITS, type MakerEntrySettings, MakerEntryStore } from "../maker-store";
import { TRANCHEN_VIEW_DEFAULTS, TranchenStore, type TranchenView } from "../tranchen-view-store";
import styles from "./CryptoPanel.module.css";

/**
 * Shows the settings for maker runs (limit orders that follow the price), and the pair's runs that open or enlarge a
 * position.
 */
export function MakerBox({ isMarket, ...of }: { isMarket: boolean; exchange: string; pair: string }) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  const { aktiv, aktivSchliessen } = MakerEntryStore(({ e }) => e);
  const hasTranches = TranchenStore((state) => state.aktiv);
  const { setze } = MakerEntryStore.getState();
  return (
    <div className={styles.checks}>
      <div className={styles.line}>
        <Checkbox
          label={t("maker.label")}
          title={t("maker.hint")}
          checked={aktiv}
          onChange={(next) => setze({ aktiv: next })}
        />
        <Button size="small" variant="ghost" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t(isOpen ? "maker.zu" : "maker.auf")}
        </Button>
      </div>
      {aktiv && !isMarket && <p className={styles.note}>{t("maker.nurMarkt")}</p>}
      {/* Always show this setting while it is on, because it changes how the next position is closed. */}
      <div className={isOpen || aktivSchliessen ? undefined : styles.spare}>
        <MakerCloseChoice />
      </div>
      <div className={isOpen ? undefined : styles.spare}>
        <Checkbox
          label={t("tranchen.label")}
          title={t("tranchen.hint")}
          checked={hasTranches}
          onChange={(next) => TranchenStore.getState().setzeAktiv(next)}
        />
      </div>
      {isOpen && (
        <div className={styles.settings}>
          {hasTranches && <TranchenViewChoice />}
          <MakerSettings />
        </div>
      )}
      <OpeningRunLines {...of} />
    </div>
  );
}

/** The checkbox to close positions by a maker run (a limit order that follows the price) instead of a market order. */
export function MakerCloseChoice() {
  const t = useT();
  const { aktivSchliessen } = MakerEntryStore(({ e }) => e);
  return (
    <div className={classes(styles.checks, styles.brief)}>
      <Checkbox
        label={t("maker.schliessen")}
        title={t("maker.schliessenHint")}
        checked={aktivSchliessen}
        onChange={(next) => MakerEntryStore.getState().setze({ aktivSchliessen: next })}
      />
      {aktivSchliessen && <Warning text={t("maker.schliessenWarnung")} />}
    </div>
  );
}

const VIEWS = {
  linien: "tranchen.zeigeLinien",
  marken: "tranchen.zeigeMarken",
  groesse: "tranchen.zeigeGroesse",
  liste: "tranchen.zeigeListe",
} as const satisfies Record<keyof TranchenView, string>;

function TranchenViewChoice() {
  const t = useT();
  const view = { ...TRANCHEN_VIEW_DEFAULTS, ...TranchenStore((state) => state.ansicht) };
  return (
    <>
      <span className={styles.note}>{t("tranchen.ansichtTitel")}</span>
      {(Object.keys(VIEWS) as (keyof TranchenView)[]).map((part) => (
        <Checkbox
          key={part}
          label={t(VIEWS[part])}
          title={t(`${VIEWS[part]}Hint`)}
          checked={view[part]}
          onChange={(isShown) => TranchenStore.getState().setzeAnsicht({ [part]: isShown })}
        />
      ))}
    </>
  );
}

const { geduldSekMax, maxAbstandProzentMax, abstandTicksMax } = MAKER_ENTRY_LIMITS;

function MakerSettings() {
  const t = useT();
  const nachAblauf = MakerEntryStore(({ e }) => e.nachAblauf);
  return (
    <>
      <SettingField field="geduldSek" label="maker.geduld" max={geduldSekMax} step={5} />
      <SettingField field="geduldSekSchliessen" label="maker.geduldSchliessen" max={geduldSekMax} step={5} />
      <SettingField field="maxAbstandProzent" label="maker.abstand" max={maxAbstandProzentMax} step={0.05} mayBeOff />
      <Select
        layout="inline"
        label={t("maker.nachAblauf")}
        title={t("maker.nachAblaufHint")}
        value={nachAblauf}
        onChange={(next) => MakerEntryStore.getState().setze({ nachAblauf: next })}
        options={[
          { value: "liegenlassen", label: t("maker.liegenlassen") },
          { value: "abbrechen", label: t("maker.abbrechenOpt") },
        ]}
      />
      <SettingField field="abstandTicks" label="maker.ticks" min={1} max={abstandTicksMax} />
      <p className={styles.note}>{t("maker.sparHint")}</p>
    </>
  );
}

interface SettingFieldProps {
  field: {
    [Field in keyof MakerEntrySettings]: MakerEntrySettings[Field] extends number | null ? Field : never;
  }[keyof MakerEntrySettings];
  label: string;
  min?: number;
  max: number;
  step?: number;
  /** True if an empty field turns the setting off. Otherwise, the old value stays while the field is empty. */
  mayBeOff?: boolean;
}

function SettingField({ field, label, min = 0, max, step = 1, mayBeOff = false }: SettingFieldProps) {
  const t = useT();
  const stored = MakerEntryStore(({ e }) => e[field]);
  return (
    <div data-tooltip={t(`${label}Hint`)}>
      <NumberField
        layout="inline"
        label={t(label)}
        placeholder={mayBeOff ? t("maker.aus") : undefined}
        min={min}
        max={max}
        step={step}
        {...(!mayBeOff && { decimals: 0 })}
        value={stored}
        onChange={(typed) => {
          if (typed.is === "number") MakerEntryStore.getState().setze({ [field]: typed.value });
          else if (typed.is === "empty" && mayBeOff) MakerEntryStore.getState().setze({ [field]: null });
        }}
      />
    </div>
  );
}

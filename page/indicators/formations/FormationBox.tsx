import { ChevronDown, ChevronRight, X } from "lucide-react";
import type { BarsAhead } from "../../state/accounts/account-clock";
import { SettingsStore } from "../../state/settings-store";
import { useT } from "../../texts";
import { Button, Checkbox, IconButton } from "../../ui";
import styles from "./Formations.module.css";
import { type FormationSelection, formationFilter, toggleFormationSelection } from "./formation-selection";
import { brokenChannelName, formationName } from "./formation-texts";
import { FORMATION_TIMEFRAMES, type FormationModel } from "./formation-types";

interface Props {
  model: FormationModel;
  /** How far the bars' times are ahead of UTC, or null while that is unknown. */
  barsAhead: BarsAhead | null;
  selection: FormationSelection;
  onSelect: (selection: FormationSelection) => void;
}

/** Lists all patterns with checkboxes. If the user has hidden the list, a command in the menu shows it again. */
export function FormationBox({ model, barsAhead, selection, onSelect }: Props) {
  const t = useT();
  const { entries, broken } = model;
  const isVisible = SettingsStore((state) => state.formationenFeldSichtbar);
  const isSmall = SettingsStore((state) => state.formationenFeldMinimiert);
  const showsBroken = SettingsStore((state) => state.brokenChannelsVisible);
  const { setFormationenFeldSichtbar, setFormationenFeldMinimiert } = SettingsStore.getState();
  if (!isVisible || entries.length + broken.length === 0) return null;
  const title = t("formationen.feldTitel", { n: entries.length });
  if (isSmall)
    return (
      <Button
        size="small"
        icon={<ChevronRight />}
        title={t("formationen.feldAufklappen")}
        onClick={() => setFormationenFeldMinimiert(false)}
      >
        {title}
      </Button>
    );

  const isChosen = formationFilter(selection);
  return (
    <section className={styles.box} aria-label={title}>
      <header>
        <b>{title}</b>
        <IconButton
          label={t("formationen.feldMinimieren")}
          icon={<ChevronDown />}
          onClick={() => setFormationenFeldMinimiert(true)}
        />
        <IconButton
          label={t("formationen.feldAusblenden")}
          icon={<X />}
          onClick={() => setFormationenFeldSichtbar(false)}
        />
      </header>
      {broken.length > 0 && (
        <ul>
          <li className={styles.heading}>
            {t("formationen.brokenLabel")}
            {!showsBroken && ` · ${t("formationen.brokenHidden")}`}
          </li>
          {broken.map((channel) => (
            <li key={`${channel.tf} ${channel.id}`}>{brokenChannelName(channel, barsAhead, t)}</li>
          ))}
        </ul>
      )}
      {FORMATION_TIMEFRAMES.map((tf) => {
        const own = entries.filter((entry) => entry.tf === tf);
        return (
          own.length > 0 && (
            <ul key={tf}>
              <li className={styles.heading}>{tf}:</li>
              {own.map((entry) => (
                <li key={entry.key}>
                  <Checkbox
                    label={formationName(entry, t)}
                    title={t("formationen.wahlTooltip")}
                    checked={isChosen({ formKey: entry.key, timeframe: tf })}
                    onChange={() => onSelect(toggleFormationSelection(selection, entry.key, entries))}
                  />
                </li>
              ))}
            </ul>
          )
        );
      })}
    </section>
  );
}

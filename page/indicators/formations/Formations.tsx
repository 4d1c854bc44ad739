import type { ChartOverlayProps } from "../../chart/contract";
import { CHART_CONTROLS } from "../../chart/price-lines/chart-controls";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { SettingsStore } from "../../state/settings-store";
import { useT } from "../../texts";
import { Checkbox, Select } from "../../ui";
import { FormationBox } from "./FormationBox";
import styles from "./Formations.module.css";
import { parseFormationSelection } from "./formation-selection";
import { formationName } from "./formation-texts";
import { FORMATION_TIMEFRAMES, type FormationEntry } from "./formation-types";
import { formationSourceOf } from "./formations-route";
import { useFormationDrawings } from "./use-formation-drawings";
import { useFormations } from "./use-formations";

/** Draws the chart patterns that the server finds, and lets the user choose them at the chart's lower left. */
export function Formations(chart: ChartOverlayProps) {
  const t = useT();
  const { model, hasData, selection, setSelection } = useFormations(chart.symbol, formationSourceOf(chart));
  useFormationDrawings(chart, model, selection);
  const showsBroken = SettingsStore((state) => state.brokenChannelsVisible);
  return (
    <div className={styles.corner} {...CHART_CONTROLS}>
      <FormationBox model={model} barsAhead={useBarsAhead(chart)} selection={selection} onSelect={setSelection} />
      <div className={styles.strip}>
        <Select
          hideLabel
          label={t("formationen.tooltip")}
          title={t("formationen.tooltip")}
          value={selection}
          onChange={setSelection}
          options={selectionOptions(selection, model.entries, t)}
        />
        <Checkbox
          className={styles.broken ?? ""}
          label={t("formationen.brokenSwitch")}
          title={t("formationen.brokenSwitch")}
          checked={showsBroken}
          onChange={SettingsStore.getState().setBrokenChannelsVisible}
        />
        {selection !== "aus" && !hasData && <span role="status">{t("formationen.keineDaten")}</span>}
      </div>
    </div>
  );
}

function selectionOptions(selection: string, entries: readonly FormationEntry[], t: ReturnType<typeof useT>) {
  // A single pattern has its own entry below, unless this market's patterns aren't loaded yet.
  const isListed = entries.some(({ key }) => selection === `f:${key}`);
  const chosen = isListed ? 0 : (parseFormationSelection(selection)?.size ?? 0);
  return [
    { value: "aus", label: t("formationen.aus") },
    ...(chosen ? [{ value: selection, label: t("formationen.wahl", { n: chosen }) }] : []),
    ...FORMATION_TIMEFRAMES.flatMap((tf) => {
      const own = entries.filter((entry) => entry.tf === tf);
      if (own.length === 0 && selection !== `alle:${tf}`) return [];
      return [
        { value: `alle:${tf}`, label: t("formationen.alleTf", { tf }), group: tf },
        ...own.map((entry) => ({ value: `f:${entry.key}`, label: `${tf}: ${formationName(entry, t)}`, group: tf })),
      ];
    }),
  ];
}

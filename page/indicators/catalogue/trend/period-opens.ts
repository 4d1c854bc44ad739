import { NONE } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { periodsIn, periodsOf } from "../../maths/times";
import { flag, slot } from "../parts";

const PERIODS = ["tag", "woche", "monat"] as const;

export const periodOpens: IndicatorDefinition = {
  id: "eroeffnung",
  label: "Eroeffnungskurs (Tag/Woche/Monat)",
  shortName: "OPEN",
  category: "trend",
  description: "Waagrechte Linie auf dem Eroeffnungskurs des Tages (UTC), wahlweise auch der Woche und des Monats.",
  target: "overlay",
  style: "multiline",
  slots: [
    slot("tag", "Tag", INDICATOR_COLOURS.eroeffnungTag),
    slot("woche", "Woche", INDICATOR_COLOURS.eroeffnungWoche),
    slot("monat", "Monat", INDICATOR_COLOURS.eroeffnungMonat),
  ],
  params: [
    flag("zeige_tag", "Tag anzeigen", true),
    flag("zeige_woche", "Woche anzeigen"),
    flag("zeige_monat", "Monat anzeigen"),
  ],
  beschriftet: true,
  compute: (study, params) => {
    const open = study.price((bar) => bar.open);
    const outputs = PERIODS.map((period) => {
      if (!params.flag(`zeige_${period}`)) return [period, { value: NONE, starts: periodsIn(study, period).begins }];
      const { begins, cutFrom } = periodsOf(study, period);
      const isKnown = (at: number) => at > 0 || cutFrom === null;
      const value = study.column((at, own) => (begins(at) ? (isKnown(at) ? open(at) : Number.NaN) : own(at - 1)));
      return [period, { value, starts: begins }];
    });
    return Object.fromEntries(outputs);
  },
};

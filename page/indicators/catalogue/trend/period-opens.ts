import { NONE } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { earlierPeriods } from "../../history/earlier-periods";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { periodsOf } from "../../maths/times";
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
      const periods = periodsOf(study, period);
      const { begins, cutFrom } = periods;
      if (!params.flag(`zeige_${period}`)) return [period, { value: NONE, starts: begins }];
      const { here } = earlierPeriods(study, periods, 0);
      const first = cutFrom === null ? open(0) : (here?.open ?? Number.NaN);
      const value = study.column((at, own) => (begins(at) ? (at === 0 ? first : open(at)) : own(at - 1)));
      return [period, { value, starts: begins }];
    });
    return Object.fromEntries(outputs);
  },
};

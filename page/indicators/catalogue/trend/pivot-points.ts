import { type Column, NONE, type Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition, SlotOutput } from "../../definition";
import { earlierPeriods } from "../../history/earlier-periods";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { medianBarSpacing, type Period, periodsOf } from "../../maths/times";
import { choice, flag, number, slot } from "../parts";

const { pivot, pivotM } = INDICATOR_COLOURS;
const MAIN = ["P", "R1", "R2", "R3", "S1", "S2", "S3"];
const BETWEEN = ["S3|S2", "S2|S1", "S1|P", "P|R1", "R1|R2", "R2|R3"];

export const pivotPoints: IndicatorDefinition = {
  id: "pivots",
  label: "Pivot Points",
  shortName: "PP",
  category: "trend",
  description:
    "P, R1 bis R3 und S1 bis S3 aus Hoch, Tief und Schluss der Vorperiode (Tag, Woche, Monat oder Jahr, wie in Charts ueblich).",
  target: "overlay",
  style: "multiline",
  slots: [
    slot("p", "Pivot", pivot),
    ...MAIN.slice(1).map((name) => slot(name.toLowerCase(), name, pivot)),
    ...BETWEEN.map((_, at) => slot(`m${at}`, `M${at}`, pivotM)),
  ],
  params: [
    choice("method", "Methode", [
      { value: "classic", label: "Klassisch" },
      { value: "fibonacci", label: "Fibonacci" },
    ]),
    choice("zeitraum", "Zeitraum", [
      { value: "auto", label: "Auto (uebliche Chart-Konvention)" },
      { value: "tag", label: "Tag" },
      { value: "woche", label: "Woche" },
      { value: "monat", label: "Monat" },
      { value: "jahr", label: "Jahr" },
    ]),
    number("anzahl", "Perioden zurueck", [1, 200], 1, 15),
    ...MAIN.map((name) => flag(`zeige_${name.toLowerCase()}`, `${name} anzeigen`, true)),
    ...BETWEEN.map((names, at) => flag(`zeige_m${at}`, `M${at} anzeigen (${names})`)),
  ],
  beschriftet: true,
  ohneSkala: true,
  compute: (study, params) => {
    const choice = params.choice("zeitraum");
    const period = study.ask(() =>
      choice === "auto" ? usualPeriod(medianBarSpacing(study.bars)) : (choice as Period),
    );
    const { starts, isShown, last } = periodLevels(study, period, params.number("anzahl"));
    const levels = params.choice("method") === "fibonacci" ? fibonacciLevels(last) : classicLevels(last);
    const outputs = Object.entries({ ...levels, ...levelsBetween(levels) }).map(([key, level]) => {
      const value: Column = params.flag(`zeige_${key}`) ? (at) => (isShown(at) ? level(at) : Number.NaN) : NONE;
      return [key, { value, starts } satisfies SlotOutput];
    });
    return Object.fromEntries(outputs);
  },
};

/** Returns the period for the choice "auto". Charts with longer bars use longer periods. */
function usualPeriod(barSeconds: number): Period {
  if (barSeconds <= 900) return "tag";
  if (barSeconds < 86_400) return "woche";
  return barSeconds < 604_800 ? "monat" : "jahr";
}

interface Prices {
  high: Column;
  low: Column;
  close: Column;
}

/**
 * Returns for each bar the high, low and close of the period (such as the day) before the bar's own period. Also tells
 * which periods are recent enough to show.
 */
function periodLevels(study: Study, period: Period, count: number) {
  // By the account's clock, as in MetaTrader. In UTC, Monday's levels would come from the few hours of Sunday evening.
  const periods = periodsOf(study, period, "account");
  const { begins, cutFrom } = periods;
  const earlier = earlierPeriods(study, periods, 1);
  const periodNumber = study.column((at, own) => (begins(at) ? (own(at - 1) || 0) + 1 : own(at - 1)));
  /**
   * Returns the initial value for calculating a period's high or low: the high or low of the period's first bar. But if
   * the period began before the chart's first bar, returns the high or low of the part that the chart lacks.
   */
  const before = (price: "high" | "low") => (at: number) =>
    at === 0 && cutFrom !== null ? (earlier.here?.[price] ?? Number.NaN) : study[price](at);
  const [highBefore, lowBefore] = [before("high"), before("low")];
  const high = study.column((at, own) => Math.max(begins(at) ? highBefore(at) : own(at - 1), study.high(at)));
  const low = study.column((at, own) => Math.min(begins(at) ? lowBefore(at) : own(at - 1), study.low(at)));
  const ofLastPeriod = (name: keyof Prices, price: Column) => {
    const first = earlier.last?.[name] ?? Number.NaN;
    return study.column((at, own) => (begins(at) ? (at === 0 ? first : price(at - 1)) : own(at - 1)));
  };
  const last: Prices = {
    high: ofLastPeriod("high", high),
    low: ofLastPeriod("low", low),
    close: ofLastPeriod("close", study.close),
  };
  const shown = Math.max(1, Math.round(count));
  const isShown = (at: number) => periodNumber(at) > periodNumber(study.last) - shown;
  return { last, isShown, starts: (at: number) => begins(at) && isShown(at) };
}

const pivotOf =
  ({ high, low, close }: Prices): Column =>
  (at) =>
    (high(at) + low(at) + close(at)) / 3;

function classicLevels(last: Prices) {
  const { high, low } = last;
  const p = pivotOf(last);
  return {
    p,
    r1: (at: number) => 2 * p(at) - low(at),
    r2: (at: number) => p(at) + (high(at) - low(at)),
    r3: (at: number) => high(at) + 2 * (p(at) - low(at)),
    s1: (at: number) => 2 * p(at) - high(at),
    s2: (at: number) => p(at) - (high(at) - low(at)),
    s3: (at: number) => low(at) - 2 * (high(at) - p(at)),
  };
}

function fibonacciLevels(last: Prices): Levels {
  const p = pivotOf(last);
  const away = (share: number) => (at: number) => p(at) + share * (last.high(at) - last.low(at));
  return { p, r1: away(0.382), r2: away(0.618), r3: away(1), s1: away(-0.382), s2: away(-0.618), s3: away(-1) };
}

type Levels = ReturnType<typeof classicLevels>;

function levelsBetween({ p, r1, r2, r3, s1, s2, s3 }: Levels) {
  const middle = (one: Column, other: Column) => (at: number) => (one(at) + other(at)) / 2;
  return {
    m0: middle(s3, s2),
    m1: middle(s2, s1),
    m2: middle(s1, p),
    m3: middle(p, r1),
    m4: middle(r1, r2),
    m5: middle(r2, r3),
  };
}

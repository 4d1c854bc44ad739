import { expect, test } from "vitest";
import type { Candle } from "../../state/types";
import { findIndicatorDef, type IndicatorDefinition, indicatorCatalogue, type SlotOutput } from "../catalogue";
import { valueAt } from "../manager/painting/lines";
import { type LineRun, lineRuns } from "../manager/painting/run-labels";
import { drawnSlot, type SlotInView, slotInView } from "../manager/slot-look";
import { type IndicatorRun, runIndicator, UNSETTLED_BARS } from "./run-indicator";
import { testBars } from "./test-bars";

const ALL_ON = { divergenz: true, band2: true, band3: true, zeige_woche: true, zeige_monat: true, zeige_m0: true };
const ANCHORS = ["woche", "monat", "manuell", "gesamt"].map((anker) => ["vwap_bands", { anker }] as const);
const CASES = [
  ...indicatorCatalogue.map(({ id }) => [id, {}] as const),
  ...ANCHORS,
  ["pivots", { zeitraum: "tag", anzahl: 2 }] as const,
  // With short periods the waves turn often, so divergence lines appear and disappear while the price moves.
  ["rsi", { period: 2 }] as const,
  ["wellenanker", { channel: 2, average: 3, pivot: 2 }] as const,
];

/** Returns everything that the slots show for all bars, so that two runs can be compared. */
const shown = ({ slots }: IndicatorRun, count: number) =>
  slots.map(({ slot, output: { value, colour, starts, shift } }) => {
    const bars = Array.from({ length: count }, (_, at) => [value(at), colour?.(at), starts?.(at)].join());
    return [slot, shift, bars.join(" ")];
  });

/** Returns true if two runs have the same values for all bars. This is much faster than comparing their `shown`. */
const haveSameValues = (one: IndicatorRun, other: IndicatorRun, count: number) =>
  one.slots.every(({ output: { value } }, place) => {
    const otherValue = (other.slots[place] as (typeof other.slots)[number]).output.value;
    for (let at = 0; at < count; at++) if (!Object.is(value(at), otherValue(at))) return false;
    return true;
  });

/** Returns the slots as a chart stores them for the bars in view. Here all bars are in view. */
function kept({ slots }: IndicatorRun, defId: string, count: number) {
  const definition = findIndicatorDef(defId) as IndicatorDefinition;
  const places = { first: 0, last: count + 30, spacing: 1, x: Number };
  return slots.map(({ output }, at) => {
    const slot = definition.slots[at] as IndicatorDefinition["slots"][number];
    return slotInView(drawnSlot(definition, { colors: {}, widths: {} }, slot, output), places);
  });
}

type RunsOfSlots = { output: SlotOutput; runs: LineRun[]; barCount: number }[];

const textOf = ({ values }: SlotInView) => values.join();

test.each(CASES)("%s %o has the same values after live updates as after a complete calculation", (defId, params) => {
  const instance = { defId, params: { ...ALL_ON, ...params } };
  const all = testBars(420);
  const bars = all.slice(0, 330);
  const run = runIndicator(instance, bars);
  const runsOf = (known?: RunsOfSlots) =>
    run.slots.map(({ output }, at) => {
      const runs = lineRuns(output, bars.length, known?.[at]?.output === output ? known[at] : undefined);
      // Ignore runs without a value, because old pivot points are no longer drawn.
      const seen = runs.filter(({ from }) => Number.isFinite(valueAt(output, from)));
      return { output, runs: seen, barCount: bars.length };
    });
  let labelled = runsOf();
  for (const [at, bar] of all.slice(330).entries()) {
    // First the newest bar gets prices beyond its final high and low. Then the account's own bars replace live ones.
    const wild: Candle = { ...bar, high: bar.high + 9, low: bar.low - 9, close: bar.low - 8, volume: 1 };
    bars.push(wild);
    run.follow(bars);
    const inView = kept(run, defId, bars.length);
    const own = all.slice(331 + at - UNSETTLED_BARS, 331 + at);
    const guessed = own.map((its) => ({ ...its, high: its.high + 5, close: its.low, volume: 0 }));
    for (const moved of [[wild], [{ ...wild, close: bar.high + 8 }], guessed, own]) {
      bars.splice(-moved.length, moved.length, ...moved);
      run.follow(bars);
      const whole = runIndicator(instance, [...bars]);
      if (moved === own || !haveSameValues(run, whole, bars.length))
        expect(shown(run, bars.length)).toEqual(shown(whole, bars.length));
      for (const slot of inView) slot.renew(bars.length - 1);
    }
    expect(inView.map(textOf)).toEqual(kept(run, defId, bars.length).map(textOf));
    labelled = runsOf(labelled);
    expect(labelled).toEqual(runsOf());
  }
});

test("the values are right after bars were added or removed at the start of the list", () => {
  const all = testBars(300);
  const instance = { defId: "obv", params: {} };
  const run = runIndicator(instance, all.slice(100, 200));
  for (const bars of [all.slice(0, 200), all.slice(1, 201), all.slice(1, 50)]) {
    run.follow(bars);
    expect(shown(run, bars.length)).toEqual(shown(runIndicator(instance, bars), bars.length));
  }
});

test.each([
  ["vwap", { anker: "tag" }],
  ["vwap", { anker: "woche" }],
  ["vwap_bands", { anker: "monat" }],
  ["eroeffnung", { zeige_woche: true }],
  ["pivots", { zeitraum: "tag" }],
  ["pivots", { zeitraum: "woche" }],
])("%s %o has no wrong values in a period that began before the first bar", (defId, params) => {
  const all = testBars(600);
  const whole = runIndicator({ defId, params }, all);
  for (const from of [7, 100, 350, 590]) {
    const bars = all.slice(from);
    const run = runIndicator({ defId, params }, bars);
    const values = run.slots.map(({ output }, slot) =>
      bars.map((_, at) => [output.value(at), whole.slots[slot]?.output.value(at + from)]),
    );
    for (const [value, expected] of values.flat())
      if (!Number.isNaN(value)) expect(value).toBeCloseTo(expected ?? 0, 8);
    // The run asks for older bars only if the newest bar has no value without them.
    const isDrawn = !Number.isNaN(run.slots[0]?.output.value(bars.length - 1));
    if (defId !== "eroeffnung") expect((run.reach.since ?? 0) < (bars[0]?.time ?? 0)).toBe(!isDrawn);
  }
});

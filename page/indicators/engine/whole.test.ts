import { beforeAll, expect, test, vi } from "vitest";
import { findSwingLevels } from "../../chart/chart-levels";
import { TIMEFRAME_SECONDS } from "../../state/prices/timeframes";
import { type IndicatorDefinition, type IndicatorValue, indicatorCatalogue } from "../catalogue";
import { runIndicator } from "./run-indicator";
import { testBars } from "./test-bars";

type Params = Readonly<Record<string, IndicatorValue>>;

const TIMEFRAMES = ["M1", "M5", "H1", "D1"] as const;
/** The number of bars that a new chart loads. */
const FIRST_BARS = 500;
const COMPARED = 20;

/** Indicators that are sums over all bars. Their level depends on the first bar, so compare only how they change. */
const SUMS = ["obv"];
/** True for a VWAP over all loaded candles. Its values may depend on the number of candles, so don't compare them. */
const BY_NAME = (params: Params) => params.anker === "gesamt";

/** Returns the settings to test: the defaults, all numbers at their maximum, and each parameter changed alone. */
function settingsOf({ params }: IndicatorDefinition): Params[] {
  const most = Object.fromEntries(params.flatMap((param) => (param.type === "number" ? [[param.key, param.max]] : [])));
  const each = params.flatMap((param): Params[] => {
    if (param.type === "number") return [{ [param.key]: param.min }, { [param.key]: param.max }];
    if (param.type === "boolean") return [{ [param.key]: !param.default }];
    return param.options.map(({ value }) => ({ [param.key]: value }));
  });
  return [{}, most, ...each].filter((settings) => !BY_NAME(settings));
}

// Some indicators load more data from exchanges. Here these requests fail, so the indicators do without the data.
beforeAll(() => void vi.stubGlobal("fetch", () => Promise.reject(new Error("offline"))));

const all = Object.fromEntries(TIMEFRAMES.map((code) => [code, testBars(9000, TIMEFRAME_SECONDS[code])]));

test.each(indicatorCatalogue.map((definition) => [definition.id, definition] as const))(
  "%s has the same newest values with some bars as with all bars, or asks for more bars",
  (defId, definition) => {
    for (const timeframe of TIMEFRAMES) {
      const bars = all[timeframe] ?? [];
      const context = { symbol: "EURUSD", timeframe, quelle: null, marktTyp: null };
      for (const params of settingsOf(definition)) {
        const of = (count: number) => runIndicator({ defId, params }, bars.slice(-count), context);
        let count = FIRST_BARS;
        let part = of(count);
        const lacks = () => {
          const { bars: needed = 0, since = Number.POSITIVE_INFINITY } = part.reach;
          return needed > count || (bars.at(-count)?.time ?? 0) > since;
        };
        while (lacks() && count < bars.length) {
          count = Math.min(bars.length, Math.max(count + 500, part.reach.bars ?? 0));
          part = of(count);
        }
        if (count === bars.length) continue;
        const whole = of(bars.length);
        for (const [at, { slot, output }] of whole.slots.entries()) {
          const other = part.slots[at]?.output.value ?? (() => Number.NaN);
          const values = Array.from({ length: FIRST_BARS }, (_, back) => output.value(bars.length - 1 - back));
          const known = values.filter(Number.isFinite);
          const mean = known.reduce((sum, value) => sum + value, 0) / known.length;
          const spread = Math.sqrt(known.reduce((sum, value) => sum + (value - mean) ** 2, 0) / known.length) || 1;
          const shift = SUMS.includes(defId) ? (values[0] ?? 0) - other(count - 1) : 0;
          for (let back = 0; back < COMPARED; back++) {
            const [value = 0, its] = [values[back], other(count - 1 - back) + shift];
            const isSame = Object.is(value, its) || Math.abs(value - its) <= spread / 100 + 1e-9;
            expect(isSame, `${timeframe} ${JSON.stringify(params)} ${slot}, ${back} back: ${its}, not ${value}`).toBe(
              true,
            );
          }
        }
      }
    }
  },
);

test("a suggested stop has the same price with few bars as with many", () => {
  const bars = all.M1 ?? [];
  for (let end = 2000; end < bars.length; end += 37)
    expect(findSwingLevels(bars.slice(end - FIRST_BARS, end))).toEqual(findSwingLevels(bars.slice(0, end)));
});

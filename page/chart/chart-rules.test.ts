import { expect, test } from "vitest";
import { positiveOrNull } from "../state/numbers";
import { chartColours } from "../state/theme/theme-colors";
import { DARK_THEME } from "../state/theme/theme-palettes";
import { t } from "../texts";
import { busiestSymbols } from "./busiest-symbols";
import { coloursOn, effectiveMagnetMode, fullDesign, hexToRgba, initialVisibleRange } from "./chart-look";
import { toHeikinAshi, updateHeikinAshi } from "./heikin-ashi";
import { parsePositivePrice, priceFormatFor } from "./price-texts";
import { cryptoSourceLabel, referenceMarketName, sourceLegendLabel } from "./source-labels";

test("a Heikin-Ashi bar opens in the middle of the previous bar, and keeps its open while it runs", () => {
  const state = { current: null };
  const bars = [
    { time: 1, open: 10, high: 14, low: 8, close: 12 },
    { time: 2, open: 12, high: 20, low: 12, close: 20 },
  ];
  expect(toHeikinAshi(bars, state)).toEqual([
    { time: 1, open: 11, high: 14, low: 8, close: 11 },
    { time: 2, open: 11, high: 20, low: 11, close: 16 },
  ]);
  const moved = updateHeikinAshi({ time: 2, open: 12, high: 24, low: 12, close: 24 }, state);
  expect(moved).toEqual({ time: 2, open: 11, high: 24, low: 11, close: 18 });
  expect(updateHeikinAshi({ time: 3, open: 24, high: 24, low: 24, close: 24 }, state).open).toBe(14.5);
});

test("a price format never has a negative or fractional number of decimals", () => {
  expect([5, 12, -1, 2.4].map((precision) => priceFormatFor(precision).minMove)).toEqual([0.00001, 1e-12, 1, 0.01]);
});

test("only positive numbers count as prices, whether typed or received", () => {
  expect(["  ", "0", "1.25", "abc", "-1", null].map(parsePositivePrice)).toEqual([null, null, 1.25, null, null, null]);
  expect(["5", -1, 0.5, Number.POSITIVE_INFINITY].map(positiveOrNull)).toEqual([null, null, 0.5, null]);
});

test("colours get an opacity, and invalid values of a design are replaced by defaults", () => {
  expect(hexToRgba("#abc", 0.5)).toBe("rgba(170, 187, 204, 0.5)");
  expect(hexToRgba(" #5c20e9 ", 2)).toBe("rgba(92, 32, 233, 1)");
  expect(hexToRgba("red", 0.5)).toBe("red");
  const theme = chartColours("dark", DARK_THEME);
  const design = fullDesign({ bull: "#00ff00", bear: "12px", crosshairWidth: 7 }, theme, true);
  expect(design).toMatchObject({ bullWick: "#00ff00", bear: theme.bear, crosshairWidth: 1, showGrid: true });
});

test.each([
  ["dark", "#ffffff", "light"],
  ["light", "#0b0b0b", "dark"],
  ["dark", "#1e293b", "dark"],
  ["dark", undefined, "dark"],
])("in the %s theme, text on a chart with background %s is from the %s theme", (theme, ground, expected) => {
  const [own, other] = [chartColours(theme, DARK_THEME), chartColours(expected, DARK_THEME)];
  expect(coloursOn(ground, own)).toEqual({ ...own, text: other.text, grid: other.grid, border: other.border });
});

test("the modifier key switches the magnet off, or on if it was off", () => {
  const modes = ["aus", "schwach", "stark"] as const;
  expect(modes.map((mode) => effectiveMagnetMode(mode, true))).toEqual(["stark", "aus", "aus"]);
});

test("a new chart has empty space after its last bar", () => {
  expect(initialVisibleRange(500, 780)).toEqual({ from: 359, to: 559 });
  expect(initialVisibleRange(20, 780)).toEqual({ from: -0.5, to: 79 });
  expect(initialVisibleRange(500, 49)).toBeNull();
  expect(initialVisibleRange(1, 780)).toBeNull();
});

test("labels name the source of a chart's prices", () => {
  const labels = ["broker", "merged", "oanda", null].map((kind) => sourceLegendLabel(kind, "Brokerhaus", "mt5", t));
  expect(labels).toEqual([
    "Brokerhaus (MT5)",
    "Brokerhaus (MT5) · gemischt",
    "Brokerhaus (MT5) · Marktkurs (OANDA)",
    "Brokerhaus (MT5)",
  ]);
  expect(["bitget", "server", "broker"].map((kind) => cryptoSourceLabel(kind, "Bitget", t))).toEqual([
    "Bitget",
    "Marktkurs (Server-Cache)",
    "…",
  ]);
  expect(["BTCUSD.m", "XAUUSD", "US500", "AAPL"].map(referenceMarketName)).toEqual([
    "Binance",
    "OANDA",
    "OANDA",
    "Demo",
  ]);
});

test("a summary names the three symbols with the most drawings or alerts, and their numbers", () => {
  const symbols = [..."ABBCCCDDDD"].map((symbol) => ({ symbol }));
  expect(busiestSymbols(symbols)).toBe("D (4), C (3), B (2)");
});

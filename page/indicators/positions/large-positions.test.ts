import { expect, test } from "vitest";
import { POSITIONEN_DEFAULTS } from "../overlays/positionen-store";
import { type LargePositions, largePositionsPath, positionsPerUnit, readLargePositions } from "./large-positions";
import { buildPositionLines } from "./position-lines";
import { byWeight, hitPositionLine } from "./position-lines-layer";

const bars = [{ time: 1000 }, { time: 2000 }, { time: 3000 }];
const position = { seite: "long", stufe: "gross", usd: 4_200_000, einstieg: 60_000 };
const estimated = (change = {}) => ({
  ...position,
  ts: 1_500_000,
  quellen: ["Binance", "OKX"],
  liq: [
    { hebel: 25, preis: 57_600, getroffen: null },
    { hebel: 50, preis: 58_800, getroffen: 2_500_000 },
    { hebel: 100, preis: 59_400, getroffen: null },
  ],
  ...change,
});
const real = (change = {}) => ({
  ...position,
  seitMs: 500_000,
  liq: 1.5,
  hebel: null,
  modus: "",
  adresse: "0xab",
  ...change,
});
const linesOf = (answer: object, settings = {}) => {
  const data = readLargePositions({ ok: true, ...answer });
  return data ? buildPositionLines(data, bars, { ...POSITIONEN_DEFAULTS, ...settings }) : [];
};

test("an estimated position has a line for each chosen leverage, which ends where the price reached it", () => {
  const lines = linesOf({ geschaetzt: [estimated()] });
  expect(lines.map(({ start, ende, text }) => [start, ende, text])).toEqual([
    [1000, 2000, "≈ L $4.2M 50x"],
    [1000, null, "≈ L $4.2M 100x"],
  ]);
  expect(lines[0]?.schild).toBe(
    `Geschätzt: Long $4.2M ab 60000 · Liquidation bei 50x ≈ 58800` + " · getroffen (Binance+OKX)",
  );
  const past = estimated({ ts: 1, liq: [{ hebel: 50, preis: 1, getroffen: 900_000 }] });
  expect(linesOf({ geschaetzt: [past] })).toEqual([]);
});

test("a real position is shown for any leverage, from the chart's edge on if it is older than the bars", () => {
  const [line] = linesOf({ echt: [real(), real({ liq: null })] }, { hebel: [25] });
  expect(line).toMatchObject({ start: null, ende: null, text: "ECHT L $4.2M" });
  const [other] = linesOf({ echt: [real({ hebel: 9.6, modus: "cross", seite: "short" })] });
  expect(other?.text).toBe("ECHT S $4.2M 10x");
  expect(other?.schild).toMatch(/^Echt \(Hyperliquid 0xab\): Short .* · 10x cross · Liquidation 1\.500$/);
});

test("on a chart whose price is that of 1000 coins, the positions' prices are multiplied by 1000", () => {
  const data = readLargePositions({ ok: true, geschaetzt: [estimated()], echt: [real(), real({ liq: null })] });
  const { geschaetzt, echt } = positionsPerUnit(data as LargePositions, 1000);
  expect(geschaetzt[0]?.liq[0]?.preis).toBe(57_600_000);
  expect(echt.map(({ einstieg, liq }) => [einstieg, liq])).toEqual([
    [60_000_000, 1500],
    [60_000_000, null],
  ]);
});

test.each([
  ["institutionell", ["institutionell"], ""],
  ["gross", ["institutionell", "gross"], ""],
  [5_000_000, ["institutionell", "gross", "retail"], "&minUsd=5000000"],
] as const)("the filter %s shows positions of the sizes %o", (filter, passing, query) => {
  const echt = ["institutionell", "gross", "retail"].map((stufe) => real({ stufe }));
  expect(linesOf({ echt }, { filter }).map(({ stufe }) => stufe)).toEqual(passing);
  expect(largePositionsPath("BTC", "M15", filter)).toBe(`/api/market/positionen?coin=BTC&stunden=36${query}`);
});

test("the pointer finds the nearest line, and a real position first if two are equally near", () => {
  const [guess, sure] = linesOf({ geschaetzt: [estimated()], echt: [real()] }, { hebel: [100] }).sort(byWeight);
  if (!guess || !sure) throw new Error("two lines are needed");
  const segments = [
    { x1: 0, x2: 100, y: 50, line: sure },
    { x1: 0, x2: 100, y: 58, line: guess },
  ];
  expect([45, 46, 54, 55, 62, 63].map((y) => hitPositionLine(segments, 10, y)?.art)).toEqual([
    undefined,
    "echt",
    "echt",
    "geschaetzt",
    "geschaetzt",
    undefined,
  ]);
  expect(hitPositionLine(segments, 101, 50)).toBeNull();
});

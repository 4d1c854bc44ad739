import { expect, test } from "vitest";
import { t } from "../../texts";
import { cycleChannelAt, cycleChannelParams, cycleMarkers, cycleSummaryLines, isBitcoin } from "./cycle";
import { readCycle } from "./cycle-data";

const daten = {
  halvings: [{ t: 1_839_196_800, datum: "2028-04-13", geschaetzt: true }, { t: "soon" }, null],
  usWahlen: [{ t: 1_730_764_800, datum: "2024-11-05", geschaetzt: false }],
  zyklen: [{ ath: { datum: "2021-11-10", preis: 69_000 } }, { laufend: true }, { ath: { datum: "never", preis: 1 } }],
  kanal: { a: 1, b: 2, heute: { lage: 0.456 } },
  wochen: [null, { unten: 50, mitte: 100, oben: 200 }],
  aktuell: { tagNachHalving: 600, abstandAthPct: -12.34 },
};
const read = (change: object) => readCycle({ ok: true, daten: { ...daten, ...change } });

test("halvings, elections and highs are marked, and invalid entries are left out", () => {
  const { linien, punkte } = cycleMarkers(read({}), t);
  expect(linien.map(({ text, art }) => [art, text])).toEqual([
    ["halving", "Halving 2028 ~"],
    ["wahl", "US-Wahl 2024"],
  ]);
  expect(punkte).toEqual([{ t: Date.UTC(2021, 10, 10) / 1000, preis: 69_000, text: "ATH 69000" }]);
});

test("the edges of the channel keep a fixed ratio to its middle, starting with the first block", () => {
  const channel = cycleChannelParams(read({}));
  const at = (iso: string) => channel && cycleChannelAt(channel, Date.parse(iso) / 1000);
  const { unten, mitte, oben } = at("2009-01-13T00:00:00Z") ?? { unten: 0, mitte: 0, oben: 0 };
  expect(mitte).toBeCloseTo(Math.E * 100);
  expect([unten / mitte, oben / mitte]).toEqual([expect.closeTo(0.5), expect.closeTo(2)]);
  expect(at("2009-01-03T00:00:00Z")).toBeNull();
  expect(cycleChannelParams(read({ wochen: [{ unten: 1, mitte: 0, oben: 2 }] }))).toBeNull();
});

test.each([
  [{}, ["klarTag", "klarUnterHoch", "klarKanal"]],
  [{ aktuell: { tagNachHalving: 600, abstandAthPct: 0 } }, ["klarTag", "klarAmHoch", "klarKanal"]],
  [{ aktuell: { tagNachHalving: 600, abstandAthPct: null }, kanal: null }, ["klarTag"]],
  [{ aktuell: undefined, kanal: "?" }, []],
] as [object, string[]][])("the summary contains only the known facts: %o", (change, keys) => {
  const values = { n: 600, p: keys.includes("klarUnterHoch") ? 12.3 : 46 };
  const texts = keys.map((key) => t(`zyklus.${key}`, key === "klarKanal" ? { p: 46 } : values));
  expect(cycleSummaryLines(read(change), t)).toEqual(texts);
});

test("both symbols of Bitcoin are recognised", () => {
  expect(["BTCUSD.m", "XBTUSD", "ETHUSD"].map(isBitcoin)).toEqual([true, true, false]);
});

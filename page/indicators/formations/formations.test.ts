import { expect, test } from "vitest";
import type { ChartCrypto } from "../../chart/contract";
import { chartOf } from "../../chart/drawings/test-chart";
import { TextRoom } from "../../chart/texts/text-room";
import { t } from "../../texts";
import type { Box } from "../../ui/box";
import { placeFormationLine } from "./formation-geometry";
import { FormationLabels } from "./formation-labels";
import { buildFormationModel } from "./formation-model";
import {
  buildFormationSelection,
  formationFilter,
  remapFormationSelection,
  toggleFormationSelection,
} from "./formation-selection";
import { mergeFormationTargets, targetTitle } from "./formation-targets";
import { lineText } from "./formation-texts";
import type { FormationEntry, FormationLine, FormationTarget } from "./formation-types";
import { brokerSourceSlug, formationSourceOf } from "./formations-route";

const boundary = (from: number, price: number, to: number, end: number) => ({
  punkte: { start: { zeit: from, preis: price }, ende: { zeit: to, preis: end } },
});
const triangle = {
  id: "t1",
  typ: "dreieck_symmetrisch",
  reife: "entstehend",
  obere: boundary(100, 20, 200, 18),
  untere: boundary(100, 10, 200, 12),
};
const channel = {
  id: "k1",
  typ: "kanal_steigend",
  seit: 100,
  bruch: { time: 300, richtung: "hoch", art: "ausbruch" },
  quelle: "gedaechtnis",
  gebrochenSeitKerzen: 20,
  sichtbarNochKerzen: 40,
  obere: boundary(100, 20, 200, 30),
  untere: boundary(100, 10, 200, 20),
};
const answer = (daten: object, tf = "H1") => ({ eintraege: [{ tf, daten }] });
const model = (daten: object) => buildFormationModel("BTCUSD", answer(daten));

test("each pattern gets a key from its id, its type or its index, and the right state", () => {
  const { entries } = model({
    formationen: [
      triangle,
      { typ: "abcd", reife: "bestaetigt", ausbruchPending: {} },
      { typ: "abcd", fehlausbruch: {} },
      { id: "x".repeat(81), ausbruchPending: {} },
      null,
    ],
    invalidierte: [{ typ: "sks" }, {}],
  });
  expect(entries.map(({ key, reife, vermerk }) => [key, reife, vermerk])).toEqual([
    ["H1:t1", "entstehend", undefined],
    ["H1:abcd", "bestaetigt", undefined],
    ["H1:abcd:2", "moeglich", "fehlausbruch"],
    ["H1:unbekannt:3", "moeglich", "unbestaetigt"],
    ["H1:inv:sks", "invalidiert", undefined],
    ["H1:inv:1", "invalidiert", undefined],
  ]);
});

test.each([
  [null],
  ["nothing"],
  [{ eintraege: {} }],
  [{ eintraege: [null, { tf: "M1", daten: { formationen: [triangle] } }, { tf: "H1", daten: 5 }] }],
  [answer({ formationen: "none", invalidierte: [triangle] })],
  [answer({ formationen: [{ typ: 5, obere: 7, extra: { skelett: [null, { zeit: "?" }] }, ziele: {} }] })],
])("an invalid answer causes no error and has nothing to draw: %j", (odd) => {
  const { lines, targets, broken } = buildFormationModel("BTCUSD", odd);
  expect([lines, targets, broken]).toEqual([[], [], []]);
});

test.each([
  ["is read if it is valid", {}, 1],
  ["is ignored if it is visible for 59 candles instead of 60", { sichtbarNochKerzen: 39 }, 0],
  ["is ignored if its id contains the separator of a selection", { id: "a|b" }, 0],
  ["is ignored if a pattern has the same id", { id: "t1" }, 0],
  ["is ignored if it was broken before it began", { seit: 301 }, 0],
  ["is ignored if it has the type of another pattern", { typ: "keil_steigend" }, 0],
  ["is ignored if a boundary ends before it starts", { untere: boundary(200, 10, 100, 20) }, 0],
])("a broken channel %s", (_, change, count) => {
  expect(model({ formationen: [triangle], gebrochene: [{ ...channel, ...change }] }).broken).toHaveLength(count);
});

test("at most 32 broken channels are read, and a break that two timeframes report has only one text", () => {
  const many = Array.from({ length: 40 }, (_, at) => ({ ...channel, id: at < 31 ? "" : `k${at}` }));
  expect(model({ gebrochene: many }).broken.map(({ id }) => id)).toEqual(["k31"]);

  const daten = { gebrochene: [channel] };
  const { lines } = buildFormationModel("BTCUSD", {
    eintraege: [
      { tf: "H4", daten },
      { tf: "H1", daten },
    ],
  });
  expect(lines).toHaveLength(5);
  const texts = lines.flatMap((line) => lineText(line, 60, t) ?? []);
  expect(texts).toEqual([`2 TF ↑ ${t("formationen.brokenLabel")} 1970-01-01 00:04 UTC`]);
  // While the account's clock is unknown, the text contains no time, because the time could be wrong by hours.
  expect(lines.flatMap((line) => lineText(line, null, t) ?? [])).toEqual([`2 TF ↑ ${t("formationen.brokenLabel")}`]);
  expect(lines.find(({ label }) => label)?.punkte).toEqual([{ time: 300, price: 40 }]);
});

test("a break on daily bars has the date of its bar, whatever clock the account uses", () => {
  const [day, clock] = [86_400, 10_800];
  const daily = { ...channel, seit: day, bruch: { ...channel.bruch, time: 5 * day } };
  const { lines } = buildFormationModel("BTCUSD", { eintraege: [{ tf: "D1", daten: { gebrochene: [daily] } }] });
  expect(lines.flatMap((line) => lineText(line, clock, t) ?? []).join()).toContain("1970-01-06 00:00 UTC");
});

const slots = Array.from({ length: 101 }, (_, at) => ({ time: at * 10 }));
const placed = (daten: object, name: string) => {
  const line = model(daten).lines.find(({ id }) => id.endsWith(name)) as FormationLine;
  return placeFormationLine(line, slots)?.map(({ time, price }) => [time, price]);
};

test.each([
  ["at the other boundary", {}, [450, 13]],
  ["at a target that comes before the other boundary", { ziele: [{ preis: 14 }] }, [400, 14]],
  ["at the end of the time scale if nothing else comes first", { untere: null }, [1000, 2]],
])("the boundary of a valid pattern ends %s", (_, change, end) => {
  const live = { ...triangle, untere: boundary(100, 12.9, 200, 12.9), ...change };
  const points = placed({ formationen: [live] }, "obere");
  expect(points?.[0]).toEqual([100, 20]);
  expect(points?.[1]).toEqual(end.map((value) => expect.closeTo(value, 5)));
});

test.each([
  ["before the first bar isn't drawn", [-50, -5], null],
  ["within a single bar isn't drawn", [101, 109], null],
  ["that starts before the first bar is cut off", [-50, 50], [0, 50]],
  ["between bars is moved onto the bars", [101, 139], [110, 130]],
])("a line %s", (_, times, expected) => {
  const punkte = times.map((time) => ({ time, price: 1000 + time }));
  const line = { punkte } as unknown as FormationLine;
  const result = expected?.map((time) => ({ time, price: 1000 + time }));
  expect(placeFormationLine(line, slots)).toEqual(result ?? null);
});

test("targets at nearly the same price become one line, and different targets of one pattern stay separate", () => {
  const target = (preis: number, typ: string, aktiv: boolean, richtung: "hoch" | "tief" = "hoch"): FormationTarget => ({
    formKey: `H1:${typ}`,
    timeframe: "H1",
    typ,
    preis,
    aktiv,
    richtung,
  });
  const lines = mergeFormationTargets("BTCUSD", [
    target(1000, "abcd", false),
    target(1000.5, "sks", true),
    target(1000, "sks", false, "tief"),
    target(1100, "abcd", false),
  ]);
  expect(lines.map(({ preis, aktiv, typen }) => [preis, aktiv, typen])).toEqual([
    [1000, true, ["abcd", "sks"]],
    [1000, false, ["sks"]],
    [1100, false, ["abcd"]],
  ]);
  expect(new Set(lines.map(({ id }) => id)).size).toBe(3);
  expect(lines.map((line) => targetTitle(line, t)).slice(0, 2)).toEqual(["Ziel ABCD+SKS ↑", "mögl. Ziel SKS ↓"]);
});

const entry = (key: string, typ = "abcd"): FormationEntry => ({
  key,
  tf: key.split(":")[0] ?? "",
  typ,
  reife: "moeglich",
});

test("a pattern can be selected and deselected, even if its whole timeframe was selected", () => {
  const entries = [entry("H1:a"), entry("H1:b"), entry("H4:c")];
  const toggle = (selection: string, key: string) => toggleFormationSelection(selection, key, entries);
  expect(toggle("aus", "H1:b")).toBe("f:H1:b");
  expect(toggle("f:H1:b", "H1:a")).toBe("wahl:H1:a|H1:b");
  expect(toggle("alle:H1", "H1:a")).toBe("f:H1:b");
  expect(toggle("f:H1:b", "H1:b")).toBe("aus");
  expect(buildFormationSelection(["a|b", "", "c", "c"])).toBe("f:c");
  const isChosen = formationFilter("alle:H1");
  expect(entries.map(({ key, tf }) => isChosen({ formKey: key, timeframe: tf }))).toEqual([true, true, false]);
});

test.each([
  ["f:H1:abcd", [entry("H1:id7")], "f:H1:id7"],
  ["f:H1:abcd", [entry("H1:id7"), entry("H1:id8")], "alle:H1"],
  ["f:M1:abcd", [], "aus"],
  ["wahl:H1:abcd|H4:x", [entry("H4:x", "sks")], "f:H4:x"],
  ["alle:H4", [], "alle:H4"],
])("the selection %s is adapted to a new list of patterns", (selection, entries, expected) => {
  expect(remapFormationSelection(selection, entries)).toBe(expected);
});

test.each([
  ["Demo Broker", "mt5", "demo-broker-mt5"],
  ["", "", "unknown"],
  ["(Süd)", "", "s-d"],
])("the server's name for the broker %j on %j is %s", (broker, platform, slug) => {
  expect(brokerSourceSlug(broker, platform)).toBe(slug);
});

test.each([
  ["an account on this computer", "broker", null, { source: "terminal", broker: "demo-broker-mt5" }],
  ["an account on another computer", "server", null, { source: "terminal", broker: "demo-broker-mt5" }],
  ["an account whose candles are still loading", null, null, { source: "terminal", broker: "demo-broker-mt5" }],
  ["Bitget's futures", "bitget", "usdt-futures", { source: "bitget" }],
  ["Bitget's spot market", "bitget", "spot", null],
] as const)("the server is asked for the patterns of %s", (_, dataSource, marketType, source) => {
  const brokerBinding = { connectionId: "a", broker: "Demo Broker", platform: "mt5" };
  const crypto = { exchangeId: marketType && "bitget" } as ChartCrypto;
  expect(formationSourceOf({ dataSource, brokerBinding, marketType, crypto })).toEqual(source);
});

test("a text beside a pattern avoids candles, and otherwise keeps its place", () => {
  const labels = new FormationLabels(chartOf(Array.from({ length: 60 }, (_, at) => at * 60)));
  labels.show([{ id: "a", text: "A", color: "", point: { time: 20 * 60, price: 900 } }], []);
  const context = { measureText: () => ({ width: 92 }) } as unknown as CanvasRenderingContext2D;
  // The point of the text is at x = 205 and y = 100.
  const sideOf = (hasCandle: (box: Box) => boolean) => {
    const room = new TextRoom({ width: 600, height: 400, controls: [], hasCandle, hasNewestCandle: () => false });
    labels.write(room, context);
    const { left = 0, bottom } = room.texts[0]?.box ?? {};
    return [left > 205 ? "right" : "left", bottom];
  };
  expect(sideOf(() => false)).toEqual(["right", 95]);
  expect(sideOf(({ left }) => left > 205)).toEqual(["left", 95]);
  expect(sideOf(() => false)).toEqual(["left", 95]);
  expect(sideOf(({ bottom }) => bottom === 95)).toEqual(["right", 80]);
});

test.each([
  ["to the right of", 55, 900],
  ["above", 20, 1100],
])("a text whose point is %s the visible part of the chart isn't shown", (_, bar, price) => {
  const labels = new FormationLabels(chartOf(Array.from({ length: 60 }, (_, at) => at * 60)));
  labels.show([{ id: "a", text: "A", color: "", point: { time: bar * 60, price } }], []);
  const never = () => false;
  const room = new TextRoom({ width: 500, height: 400, controls: [], hasCandle: never, hasNewestCandle: never });
  labels.write(room, { measureText: () => ({ width: 92 }) } as unknown as CanvasRenderingContext2D);
  expect(room.texts).toEqual([]);
});

import { expect, test } from "vitest";
import type { EntriesOfSide } from "../../../state/server/crypto-types";
import { entryMarkers, fillPositionClass, positionInBar } from "./entry-markers";

test.each([
  [105, 100, 110, "mitte"],
  [107, 100, 110, "oben"],
  [103, 100, 110, "unten"],
  [120, 100, 110, "oben"],
  [100, 100, 100, "mitte"],
  [100, 110, 100, null],
])("the place of the price %s in a candle from %s to %s is %s", (price, low, high, place) =>
  expect(fillPositionClass(positionInBar(price, low, high))).toBe(place),
);

test("each entry has an arrow, and its text shows where in the candle the price was, if the candle is known", () => {
  const bar = { time: 100, open: 1, high: 110, low: 100, close: 1, volume: 1 };
  const side = (seite: "long" | "short", zeitMs: number): EntriesOfSide => ({
    seite,
    einstiege: [{ id: seite, zeitMs, preis: 109, menge: 0.25, gebuehr: null }],
    positionsGroesse: 1,
    unerklaert: 0,
    historieVollstaendig: true,
  });
  const answer = { seiten: [side("long", 130_900), side("short", 50_000)] };
  expect(entryMarkers(answer, [bar], 4)).toMatchObject([
    { time: 50, position: "aboveBar", text: "S 0.25" },
    { time: 130, position: "belowBar", text: "L 0.25 ⌃" },
  ]);
  expect(entryMarkers(answer, [bar], null)[1]?.text).toBe("L ⌃");
});

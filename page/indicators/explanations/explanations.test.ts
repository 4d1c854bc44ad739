import { expect, test } from "vitest";
import { indicatorCatalogue } from "../catalogue";
import { INDICATOR_EXPLANATIONS } from ".";

/** The shortest and the longest allowed text. A longer explanation couldn't be read at a glance. */
const LENGTHS = { was: [60, 110], berechnung: [35, 280], grenzen: [35, 130] } as const;

test("every indicator has an explanation that is short enough to be read at a glance", () => {
  expect(Object.keys(INDICATOR_EXPLANATIONS).sort()).toEqual(indicatorCatalogue.map(({ id }) => id).sort());
  const misfits = Object.entries(INDICATOR_EXPLANATIONS).flatMap(([id, explanation]) =>
    (["was", "berechnung", "grenzen"] as const)
      .filter((part) => explanation[part].length < LENGTHS[part][0] || explanation[part].length > LENGTHS[part][1])
      .map((part) => `${id}.${part}: ${explanation[part].length}`),
  );
  expect(misfits).toEqual([]);
});

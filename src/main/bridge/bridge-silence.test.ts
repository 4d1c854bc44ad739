import { expect, test } from "vitest";
import { BridgeSilence, type Look } from "./bridge-silence";

const silent = (...open: string[]): Look => ({ spoke: false, open });
const spoke: Look = { spoke: true, open: ["trade"] };
const times = (count: number, look: Look) => Array<Look>(count).fill(look);

/** Returns the number of the check that found the bridge hanging, or null. */
function hangsAt(looks: Look[]): number | null {
  const silence = new BridgeSilence();
  const found = looks.findIndex((look) => silence.judge(look) === "hung");
  return found < 0 ? null : found + 1;
}

test.each<[string, Look[], number | null]>([
  ["silent with an order in its pipe", times(60, silent("trade")), 13],
  ["silent with an order that was given up", [...times(5, silent("trade")), ...times(60, silent())], 13],
  ["whose broker takes twelve seconds for an order", [...times(12, silent("trade")), spoke, silent()], null],
  ["starting a MetaTrader that can't sign in", times(75, silent("connect")), null],
  ["that answers no request", times(100, silent()), 90],
  ["silent for long before it gets an order", [...times(14, silent("history")), ...times(14, silent("trade"))], 27],
  [
    "slow with an order, but alive",
    Array(20)
      .fill([...times(7, silent("trade")), spoke])
      .flat(),
    null,
  ],
])("a bridge counts as hanging only after a long silence: a bridge %s", (_case, looks, expected) => {
  expect(hangsAt(looks)).toBe(expected);
});

test("a silent bridge is asked for a sign of life before it counts as hanging", () => {
  const silence = new BridgeSilence();
  const verdicts = times(10, silent()).map((look) => silence.judge(look));
  expect(verdicts.flatMap((verdict, at) => (verdict === "ask" ? [at + 1] : []))).toEqual([5, 10]);
});

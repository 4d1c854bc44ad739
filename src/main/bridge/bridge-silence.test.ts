import { expect, test } from "vitest";
import { BridgeSilence, type Look } from "./bridge-silence";

const silent = (...open: string[]): Look => ({ spoke: false, open });
const spoke: Look = { spoke: true, open: ["trade"] };
const times = (count: number, look: Look) => Array<Look>(count).fill(look);

/** The look at which the bridge was found to hang, counted from 1. */
function hangsAt(looks: Look[]): number | null {
  const silence = new BridgeSilence();
  const found = looks.findIndex((look) => silence.judge(look) === "hung");
  return found < 0 ? null : found + 1;
}

test.each<[string, Look[], number | null]>([
  ["silent with an order in its pipe", times(60, silent("trade")), 8],
  ["at rest, but deaf to questions", times(60, silent()), 15],
  ["loading a long history", times(44, silent("history")), null],
  ["never done with its history", times(60, silent("history")), 45],
  ["busy with a request that was given up", [silent("history"), ...times(40, silent())], null],
  ["silent for long before it gets an order", [...times(14, silent("history")), ...times(9, silent("trade"))], 22],
  [
    "slow with an order, but alive",
    Array(20)
      .fill([...times(7, silent("trade")), spoke])
      .flat(),
    null,
  ],
])("a bridge %s", (_case, looks, expected) => {
  expect(hangsAt(looks)).toBe(expected);
});

test("a quiet bridge is asked before it is given up", () => {
  const silence = new BridgeSilence();
  const verdicts = times(10, silent()).map((look) => silence.judge(look));
  expect(verdicts.flatMap((verdict, at) => (verdict === "ask" ? [at + 1] : []))).toEqual([5, 10]);
});

import { describe, expect, test } from "vitest";
import { joinSettings } from "../sync/settings-bag";
import { createPersistedStore } from "./create-store";
import { joinLists, joinValues } from "./join";

const line = (id: string, price = 1) => ({ id, price });

describe("merging a list of this computer (here) with the server's list (there)", () => {
  const [a, b, c, d] = ["a", "b", "c", "d"].map((id) => line(id)) as [Line, Line, Line, Line];
  type Line = ReturnType<typeof line>;
  test.each<[string, Line[], Line[], Line[], Line[]]>([
    ["nothing changed here", [a], [a], [b], [b]],
    ["nothing changed there", [a, b], [b, a], [a, b], [b, a]],
    ["added on both sides", [a], [a, b], [a, c], [a, c, b]],
    ["deleted on both sides", [a, b, c], [b, c], [a, c], [c]],
    ["added here, deleted there", [a, b], [a, b, c], [a], [a, c]],
    ["changed here", [a, b], [line("a", 2), b], [a, b, c], [line("a", 2), b, c]],
    ["changed there", [a, b], [a, b, c], [line("a", 3), b], [line("a", 3), b, c]],
    ["changed on both sides", [a], [line("a", 2)], [line("a", 3)], [line("a", 2)]],
    ["changed here, deleted there", [a, b], [line("a", 2), b], [b], [b, line("a", 2)]],
    ["deleted here, changed there", [a, b], [b], [line("a", 3), b], [b]],
    ["the same added on both sides", [], [a, d], [d, a], [d, a]],
    ["moved here, added there", [a, b, c], [c, a, b], [a, b, c, d], [c, a, b, d]],
    ["moved there, added here", [a, b, c], [a, b, c, d], [c, a, b], [c, a, b, d]],
    ["moved here, deleted there", [a, b, c], [c, a, b], [a, c], [c, a]],
  ])("%s", (_, base, ours, theirs, expected) => {
    expect(joinLists(base, ours, theirs, ({ id }) => id)).toEqual(expected);
  });
});

test("records are merged field by field, including nested records, and their lists entry by entry", () => {
  const base = { theme: "dark", charts: { main: [line("rsi")] }, account: { XAUUSD: { id: "1", broker: "A" } } };
  const ours = { theme: "light", charts: { main: [line("rsi"), line("ema")] }, account: { XAUUSD: { id: "2" } } };
  const theirs = {
    theme: "dark",
    charts: { main: [] },
    account: { XAUUSD: { id: "3", broker: "B", later: 1 } },
    size: 1,
  };
  expect(joinValues(base, ours, theirs, 2)).toEqual({
    theme: "light",
    charts: { main: [line("ema")] },
    account: { XAUUSD: { id: "2", later: 1 } },
    size: 1,
  });
});

test.each([
  ["on this computer", {}, { main: [line("rsi"), line("ema")] }],
  ["on another computer", { main: [line("rsi"), line("ema")] }, {}],
])("if a list was cleared %s, only the entries that the other side has added stay", (_, ours, theirs) => {
  expect(joinValues({ main: [line("rsi")] }, ours, theirs, 1)).toEqual({ main: [line("ema")] });
});

describe("merging the settings of this computer (here) with the server's settings (there)", () => {
  const KEY = "brantel-x-v1";
  const text = (state: object, version = 0) => JSON.stringify({ state, version });
  test.each([
    ["changed here", text({ a: 1 }), text({ a: 2 }), text({ a: 1 }), text({ a: 2 })],
    [
      "one field changed here, another one there",
      text({ a: 1, b: 1 }),
      text({ a: 2, b: 1 }),
      text({ a: 1, b: 2 }),
      text({ a: 2, b: 2 }),
    ],
    [
      "a field changed there, while only the order of the fields changed here",
      text({ a: 1, b: 1 }),
      text({ b: 1, a: 1 }),
      text({ a: 2, b: 1 }),
      text({ a: 2, b: 1 }),
    ],
    ["a text that isn't a record changed on both sides", "one", "two", "three", "two"],
    [
      "changed on both sides, in two versions of the program",
      text({ a: 1 }),
      text({ a: 2 }),
      text({ b: 1 }, 1),
      text({ a: 2 }),
    ],
    [
      "changed there by a later version, unchanged here",
      text({ a: 1 }),
      text({ a: 1 }),
      text({ b: 1 }, 1),
      text({ b: 1 }, 1),
    ],
  ])("%s", (_, base, ours, theirs, expected) => {
    expect(joinSettings({ [KEY]: base }, { [KEY]: ours }, { [KEY]: theirs })).toEqual({ [KEY]: expected });
  });

  test.each([
    ["the last common state doesn't contain the setting", { a: 1 }, { a: 2, size: "large" }],
    ["this computer has never stored the setting", { a: 1 }, { a: 2 }],
  ])("a new setting that only the other computer has changed keeps that value: %s", (_, base, ours) => {
    createPersistedStore({ key: "brantel-zones-v1" }, () => ({ a: 1, size: "large" }));
    const bag = (state: object) => ({ "brantel-zones-v1": text(state) });
    const joined = joinSettings(bag(base), bag(ours), bag({ a: 1, size: "xxl" }))["brantel-zones-v1"];
    expect(JSON.parse(joined ?? "").state).toEqual({ a: 2, size: "xxl" });
  });

  test("a setting that one side lacks isn't deleted, because it may have been too large to send", () => {
    expect(joinSettings({ a: "1", b: "1" }, { a: "1" }, { b: "1" })).toEqual({ a: "1", b: "1" });
  });
});

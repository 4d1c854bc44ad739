import { expect, test } from "vitest";
import { type AccountSummaries, mergeAccountSummaries, sameAccountSummaries, summaryOfPush } from "./account-figures";

function accounts() {
  let summaries: AccountSummaries = new Map();
  const pushTimes = new Map<string, number>();
  const seenTimes = new Map<string, number>();
  return {
    poll(seconds: number, connections: object[], clean = true) {
      summaries = mergeAccountSummaries(summaries, connections, pushTimes, seenTimes, seconds * 1000, clean);
      return [...summaries.values()].map(({ connectionId, label, equity }) => [connectionId, label, equity]);
    },
    push(seconds: number, connection_id: string, equity: number) {
      const summary = summaryOfPush({ connection_id, equity } as never, summaries.get(connection_id));
      if (summary) summaries = new Map(summaries).set(connection_id, summary);
      pushTimes.set(connection_id, seconds * 1000);
      seenTimes.set(connection_id, seconds * 1000);
    },
  };
}

const entry = (connectionId: string, equity: number | null, broker = connectionId) => ({
  connectionId,
  broker,
  account: { equity },
});

test("for six seconds after a push, the server can change only the account's name", () => {
  const { poll, push } = accounts();
  push(100, "A", 1000);
  expect(poll(102, [entry("A", 990, "New name")])).toEqual([["A", "New name", 1000]]);
  expect(poll(106, [entry("A", 990)])).toEqual([["A", "A", 990]]);
  expect(poll(108, [entry("A", null), { broker: "nameless" }])).toEqual([["A", "A", 990]]);
});

test("an account disappears after 30 s of successful polls without it, but never while polls fail", () => {
  const { poll } = accounts();
  poll(0, [entry("A", 1), entry("B", 2)]);
  expect(poll(30, [entry("B", 2)])).toHaveLength(2);
  expect(poll(90, [entry("B", 2)], false)).toHaveLength(2);
  expect(poll(91, [entry("B", 2)])).toEqual([["B", "B", 2]]);
});

test("an invalid field doesn't affect the other fields", () => {
  const { poll } = accounts();
  expect(poll(0, [{ connectionId: "A", broker: 7, currency: {}, account: { equity: 1, balance: "x" } }])).toEqual([
    ["A", "A", 1],
  ]);
});

test("the profit is calculated, and unchanged figures are recognised", () => {
  const merge = (...connections: object[]) =>
    mergeAccountSummaries(new Map(), connections, new Map(), new Map(), 0, true);
  const account = { connectionId: "A", account: { balance: 1000, equity: 1012.346 } };
  expect(merge(account).get("A")?.profit).toBe(12.35);
  expect(sameAccountSummaries(merge(account), merge(account))).toBe(true);
  expect(sameAccountSummaries(merge(account, entry("B", 1)), merge(entry("B", 1), account))).toBe(false);
});

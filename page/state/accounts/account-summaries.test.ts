import { expect, test } from "vitest";
import type { BridgeAccountEvent } from "../../../src/page-api/types";
import { AccountTracker, accountProfit } from "./account-summaries";
import type { BridgeDataSnapshot } from "./bridge-data";

const figures = { balance: 1000, equity: 1010, margin: 5, freeMargin: 1005 };
const snapshot: BridgeDataSnapshot = {
  data: {
    connections: [
      { connectionId: "empty", account: {} },
      { connectionId: "a", broker: "A", account: figures },
      { connectionId: "b", accountLabel: "B", account: { ...figures, balance: 2000, profit: 0 } },
    ],
  },
  updatedAt: 1,
  errorStreak: 0,
};
const push = (connection_id: string, balance: number) => ({ connection_id, ...figures, balance }) as BridgeAccountEvent;

test("shows the active account only, and the bridge's newer figures before the server's", () => {
  const tracker = new AccountTracker();
  tracker.takeData(snapshot, 10_000);
  expect(tracker.summary).toMatchObject({ broker: "A", balance: 1000, profit: 10 });

  tracker.follow("b");
  expect(tracker.summary).toBeNull();
  tracker.takePush(push("a", 7), 10_000);
  expect(tracker.summary).toBeNull();
  tracker.takeData(snapshot, 10_000);
  const shown = tracker.summary;
  expect(shown).toMatchObject({ broker: "B", balance: 2000, profit: 0 });
  tracker.takeData(snapshot, 12_000);
  expect(tracker.summary).toBe(shown);

  tracker.takePush(push("b", 2500), 20_000);
  tracker.takeData(snapshot, 25_999);
  expect(tracker.summary).toMatchObject({ broker: "B", balance: 2500 });
  tracker.takeData(snapshot, 26_000);
  expect(tracker.summary).toMatchObject({ balance: 2000 });
});

test("the open result follows from equity when nobody names it", () => {
  expect(accountProfit(1000, 1012.345, null)).toBe(12.35);
  expect(accountProfit(1000, 900, 0)).toBe(0);
  expect(accountProfit(1000, null, undefined)).toBeNull();
});

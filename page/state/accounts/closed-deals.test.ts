import { expect, test, vi } from "vitest";
import { installHost } from "../test-host";
import { loadHistoryDeals } from "./closed-deals";

test("errors are returned in the result and never thrown", async () => {
  installHost({});
  expect(await loadHistoryDeals("c", 7)).toEqual({ rows: [], missing: [], error: "no_bridge" });
  const historyDeals = vi.fn().mockRejectedValue(new Error("gone"));
  installHost({ bridge: { historyDeals } });
  expect(await loadHistoryDeals("c", 7)).toMatchObject({ error: "gone" });
  expect(historyDeals).toHaveBeenCalledWith({ connection_id: "c", days: 7 });
  // Reject the whole list, because without the damaged deal, the sum would be wrong.
  historyDeals.mockResolvedValue({ ok: true, result: { deals: [{ profit: 1 }, null] } });
  expect(await loadHistoryDeals("c", 7)).toMatchObject({ rows: [], error: "deals_failed" });
});

test("if one answer can't hold all deals, the newest are loaded, and `missing` says so", async () => {
  const historyDeals = vi.fn(async ({ days }: Record<string, unknown>) =>
    Number(days) > 25
      ? ({ ok: false, error: "response too large" } as const)
      : ({ ok: true, result: { deals: [{ profit: 1 }] } } as const),
  );
  installHost({ bridge: { historyDeals } });
  const { rows, missing, error } = await loadHistoryDeals("c", 90);
  expect([rows, error, historyDeals.mock.calls.map(([asked]) => asked.days)]).toEqual([
    [{ profit: 1 }],
    null,
    [90, 45, 22],
  ]);
  expect(missing).toEqual([expect.stringMatching(/^alles vor \d/)]);
});

test("the newest deal comes first, in whatever order the bridge sends the deals", async () => {
  const deals = [
    { ticket: 9, time: 100, entry: 0 },
    { ticket: 9, time: 100, entry: 1 },
    { ticket: 10, time: 100, entry: 0 },
    { ticket: 8, time: 200, entry: 1 },
  ];
  const newestFirst = [...deals].reverse();
  for (const sent of [deals, newestFirst]) {
    installHost({ bridge: { historyDeals: async () => ({ ok: true, result: { deals: sent } }) } });
    expect((await loadHistoryDeals("c", 7)).rows).toEqual(newestFirst);
  }
});

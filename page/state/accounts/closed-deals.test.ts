import { expect, test, vi } from "vitest";
import { installHost } from "../test-host";
import { loadHistoryDeals } from "./closed-deals";

test("whatever goes wrong with the deals is in the result", async () => {
  installHost({});
  expect(await loadHistoryDeals("c", 7)).toEqual({ rows: [], missing: [], error: "no_bridge" });
  const historyDeals = vi.fn().mockRejectedValue(new Error("gone"));
  installHost({ bridge: { historyDeals } });
  expect(await loadHistoryDeals("c", 7)).toMatchObject({ error: "gone" });
  expect(historyDeals).toHaveBeenCalledWith({ connection_id: "c", days: 7 });
  // Without the damaged one the rest would add up to a wrong sum.
  historyDeals.mockResolvedValue({ ok: true, result: { deals: [{ profit: 1 }, null] } });
  expect(await loadHistoryDeals("c", 7)).toMatchObject({ rows: [], error: "deals_failed" });
});

test("of more deals than fit into one answer the newest are read, and what is missing is told", async () => {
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

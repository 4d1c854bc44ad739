import { expect, test, vi } from "vitest";
import { installHost } from "../test-host";
import { loadHistoryDeals } from "./closed-deals";

test("whatever goes wrong with the deals is in the result", async () => {
  installHost({});
  expect(await loadHistoryDeals("c", 7)).toEqual({ rows: [], missing: [], error: "no_bridge" });
  const historyDeals = vi.fn().mockRejectedValue(new Error("gone"));
  installHost({ bridge: { historyDeals } });
  expect(await loadHistoryDeals("c")).toMatchObject({ error: "gone" });
  expect(historyDeals).toHaveBeenCalledWith({ connection_id: "c" });
  // Without the damaged one the rest would add up to a wrong sum.
  historyDeals.mockResolvedValue({ ok: true, result: { deals: [{ profit: 1 }, null] } });
  expect(await loadHistoryDeals("c")).toMatchObject({ rows: [], error: "deals_failed" });
});

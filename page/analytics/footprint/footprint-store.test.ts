import { expect, test } from "vitest";

test("a chart's footprint settings are loaded again after a restart, within their limits", async () => {
  const stored = { enabled: true, bucketsPerCandle: 400, showNumbers: false, imbalanceRatio: "much" };
  localStorage.setItem("brantel-footprint-v1", JSON.stringify({ state: { byPanel: { main: stored } }, version: 0 }));
  const { FootprintStore } = await import("./footprint-store");
  const kept = { enabled: true, bucketsPerCandle: 60, showNumbers: false, imbalanceRatio: 3 };
  expect(FootprintStore.getState().byPanel.main).toEqual(kept);
});

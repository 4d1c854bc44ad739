import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { KeptText } from "../../../src/page-api/types";

const keep = vi.fn(async (_: readonly KeptText[]): Promise<unknown> => true);

/** Loads the module again, in a document that contains the main process's copy of the storage. */
async function startPage(kept: Record<string, string> | null) {
  vi.resetModules();
  document.body.innerHTML = `<script type="application/json" id="kept">${JSON.stringify(kept)}</script>`;
  return import("./local-storage");
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("terminal", { storage: { keep } });
  keep.mockReset().mockResolvedValue(true);
  localStorage.clear();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const BEFORE = { "terminal.last-write": "1" };
test.each([
  ["there is no copy yet", { theme: "light" }, null, { theme: "light" }, [["theme", "light"]]],
  ["the browser has lost some data", { ...BEFORE, theme: "old" }, { ...BEFORE, theme: "new", layouts: "2" }, null, []],
  ["the browser has lost all data", {}, { ...BEFORE, layouts: "2" }, null, []],
  [
    "a version that makes no copy was used in the meantime",
    { "terminal.last-write": "2", theme: "newest" },
    { ...BEFORE, theme: "old", layouts: "2" },
    { "terminal.last-write": "2", theme: "newest" },
    [
      ["layouts", null],
      ["terminal.last-write", "2"],
      ["theme", "newest"],
    ],
  ],
] as const)(
  "the page starts with the browser's data or the newer copy: %s",
  async (_, here, kept, expected, handed) => {
    for (const [key, text] of Object.entries(here)) localStorage.setItem(key, text);
    await startPage(kept);
    expect({ ...localStorage }).toEqual(expected ?? kept);
    expect(keep.mock.calls).toEqual([[handed]]);
  },
);

test("each change is sent to the main process, and a warning is shown as long as the disk is full", async () => {
  const { writeText } = await startPage({});
  const { toast } = await import("../../ui/toast");
  keep.mockResolvedValue(false);
  writeText("terminal.liq.view", "karte");
  expect(keep).toHaveBeenLastCalledWith([["terminal.liq.view", "karte"]]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(toast.list()).toHaveLength(1);
  keep.mockResolvedValue(true);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(toast.list()).toEqual([]);
  const asked = keep.mock.calls.length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(keep).toHaveBeenCalledTimes(asked);
});

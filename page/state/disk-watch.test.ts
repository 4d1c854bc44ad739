import { afterEach, expect, test, vi } from "vitest";
import { toast } from "../ui/toast";
import { watchDisk } from "./disk-watch";
import { createPersistedStore } from "./storage/create-store";
import { collectSyncedSettings } from "./sync/settings-bag";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a full disk is told once, and that it is over", async () => {
  vi.useFakeTimers();
  const show = vi.spyOn(toast, "show");
  const dismiss = vi.spyOn(toast, "dismiss");
  const isDiskFull = vi.fn(async (): Promise<unknown> => true);
  vi.stubGlobal("terminal", { app: { isDiskFull } });
  const stop = watchDisk();
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(show).toHaveBeenCalledOnce();
  // A host that can't tell answers a record with an error.
  isDiskFull.mockResolvedValue({ error: "ENOENT" });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(dismiss).toHaveBeenCalledOnce();
  stop();
});

test("a full disk costs nothing that lay there: only orders are written before it has room again, then all is", async () => {
  vi.useFakeTimers();
  const settings = createPersistedStore({ key: "brantel-zones-v1" }, () => ({ count: 0 }));
  const orders = createPersistedStore({ key: "terminal.user-mark.open-commands", isUrgent: true }, () => ({
    count: 0,
  }));
  const stored = ({ storageKey } = settings) => JSON.parse(localStorage.getItem(storageKey) ?? "{}").state?.count;
  settings.setState({ count: 1 });
  localStorage.setItem("untouched", "as it was");
  const isDiskFull = vi.fn(async () => true);
  vi.stubGlobal("terminal", { app: { isDiskFull } });
  const stop = watchDisk();
  await vi.advanceTimersByTimeAsync(0);
  for (const store of [settings, orders]) store.setState({ count: 2 });
  expect([stored(), stored(orders)]).toEqual([1, 2]);
  // The server's copy has room all the same.
  expect(collectSyncedSettings()["brantel-zones-v1"]).toContain('"count":2');

  isDiskFull.mockResolvedValue(false);
  const real = localStorage;
  const setItem = vi.fn((key: string, text: string) => real.setItem(key, text));
  const [getItem, removeItem, key] = [real.getItem, real.removeItem, real.key].map((method) => method.bind(real));
  vi.stubGlobal("localStorage", { getItem, removeItem, key, setItem, length: real.length });
  await vi.advanceTimersByTimeAsync(70_000);
  expect(stored()).toBe(2);
  expect(setItem).toHaveBeenCalledWith("untouched", "as it was");
  expect(localStorage.getItem("terminal.after-full-disk")).toBeNull();
  stop();
});

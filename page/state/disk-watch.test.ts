import { afterEach, expect, test, vi } from "vitest";
import { toast } from "../ui/toast";
import { watchDisk } from "./disk-watch";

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

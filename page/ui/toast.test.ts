import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { watchPlace } from "./places";
import { toast } from "./toast";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const texts = () => toast.list().map(({ text }) => text);

it("takes a message away after its time, but leaves errors to be read", () => {
  toast.show({ text: "sent", tone: "success" });
  toast.show({ text: "refused", tone: "error" });
  toast.show({ text: "short", duration: 100 });
  vi.advanceTimersByTime(100);
  expect(texts()).toEqual(["sent", "refused"]);
  vi.advanceTimersByTime(60_000);
  expect(texts()).toEqual(["refused"]);
});

it("replaces a message of the same id in place, with a time of its own", () => {
  toast.show({ id: "run", text: "step 1" });
  toast.show({ text: "other", duration: null });
  vi.advanceTimersByTime(5000);
  toast.show({ id: "run", text: "step 2" });
  vi.advanceTimersByTime(5000);
  expect(texts()).toEqual(["step 2", "other"]);
  toast.hold("run");
  vi.advanceTimersByTime(60_000);
  expect(texts()).toEqual(["step 2", "other"]);
});

it("shows a message at its place while that is seen, else over the page, where a failure waits to be read", () => {
  const overPage = () => toast.overPage(toast.list()).map(({ text }) => text);
  const hide = watchPlace("panel", document.body);
  toast.show({ text: "refused", tone: "error", place: "panel", duration: 5000 });
  toast.show({ text: "which?", place: "panel", onlyThere: true });
  expect(overPage()).toEqual([]);
  hide();
  vi.advanceTimersByTime(60_000);
  expect(overPage()).toEqual(["refused"]);
  const leave = watchPlace("panel", document.body);
  expect(overPage()).toEqual([]);
  vi.advanceTimersByTime(5000);
  expect(texts()).toEqual([]);
  leave();
});

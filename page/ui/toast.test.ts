import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { lookAtPlaces, usePlaceInSight, watchPlace } from "./places";
import { toast } from "./toast";
import { setWindowSeen } from "./window-sight";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const texts = () => toast.list().map(({ text }) => text);

it("a message disappears after its time, but an error or a message with a button stays", () => {
  toast.show({ text: "sent", tone: "success" });
  toast.show({ text: "refused", tone: "error" });
  toast.show({ text: "change?", action: { label: "Yes", onClick: () => {} } });
  toast.show({ text: "short", duration: 100 });
  vi.advanceTimersByTime(100);
  expect(texts()).toEqual(["sent", "refused", "change?"]);
  vi.advanceTimersByTime(60_000);
  expect(texts()).toEqual(["refused", "change?"]);
});

it("a message that arrives while the window is hidden is shown for its full time afterwards", () => {
  setWindowSeen(false);
  toast.show({ text: "filled", tone: "success" });
  vi.advanceTimersByTime(60_000);
  setWindowSeen(true);
  vi.advanceTimersByTime(5999);
  expect(texts()).toEqual(["filled"]);
  vi.advanceTimersByTime(1);
  expect(texts()).toEqual([]);
});

it("a message with the same id replaces the old one at its place, and gets its own time", () => {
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

it("a message that the user is reading stays, even if the window or a panel is hidden and shown again", () => {
  const id = toast.show({ text: "filled", place: "panel" });
  toast.hold(id);
  setWindowSeen(false);
  setWindowSeen(true);
  watchPlace("panel", document.body)();
  vi.advanceTimersByTime(60_000);
  expect(texts()).toEqual(["filled"]);
  toast.resume(id);
  vi.advanceTimersByTime(6000);
  expect(texts()).toEqual([]);
});

it("a message is shown in its panel, or over the page while the panel is hidden, where errors stay", () => {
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

it("a message moves over the page while another window covers a part of its panel", () => {
  vi.spyOn(document.body, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 200, 100));
  const addWindow = (z: number, left: number) => {
    const free = document.body.appendChild(document.createElement("section"));
    free.dataset.freeWindow = "";
    free.style.zIndex = String(z);
    free.getBoundingClientRect = () => new DOMRect(left, 0, 100, 100);
    return free;
  };
  const [own, other] = [addWindow(2, 0), addWindow(1, 50)];
  const leave = watchPlace("panel", own);
  toast.show({ text: "refused", tone: "error", place: "panel" });
  const isOverPage = (z: number, left: number) => {
    other.style.zIndex = String(z);
    other.getBoundingClientRect = () => new DOMRect(left, 0, 100, 100);
    lookAtPlaces();
    return toast.overPage(toast.list()).length > 0;
  };
  expect([isOverPage(1, 50), isOverPage(3, 50), isOverPage(3, 100)]).toEqual([false, true, false]);
  // An error disappears after its time, even if a part of its panel stays covered. Otherwise, the user would think that
  // the error is about a later order.
  toast.show({ text: "not sent", tone: "error", place: "panel", duration: 5000 });
  expect(isOverPage(3, 50)).toBe(true);
  vi.advanceTimersByTime(5000);
  expect(texts()).toEqual(["refused"]);
  // A panel that is only partly covered must still be updated.
  const { result } = renderHook(() => usePlaceInSight("panel"));
  const isInSight = (z: number, left: number) => {
    act(() => void isOverPage(z, left));
    return result.current;
  };
  expect([isInSight(3, 50), isInSight(3, 0), isInSight(1, 0)]).toEqual([true, false, true]);
  leave();
  own.remove();
  other.remove();
});

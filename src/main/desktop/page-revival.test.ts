/*
 * Drives `keepPageAlive` with fake timers and event emitters in place of a window, and counts how
 * often the page is loaded. The `die` helper reports a crash and then runs the timers that are
 * due.
 */
import { EventEmitter } from "node:events";
import type { BrowserWindow } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { keepPageAlive } from "./page-revival";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openWindow() {
  const webContents = new EventEmitter();
  const window = Object.assign(new EventEmitter(), { webContents, isDestroyed: () => false });
  const load = vi.fn();
  keepPageAlive(window as unknown as BrowserWindow, load);
  const die = () => {
    webContents.emit("render-process-gone", {}, { reason: "oom", exitCode: 5 });
    // Even a wait of zero goes through `setTimeout`, so without this step no load would have
    // happened yet.
    vi.advanceTimersByTime(0);
  };
  return { window, load, die };
}

test("a page that crashes at each load is loaded about three times a minute, without end", () => {
  const { load, die } = openWindow();
  load.mockImplementation(() => setTimeout(die, 100));
  die();
  // The loads come at about 0, 100 and 200 ms. The fourth waits until 60 s after the first.
  vi.advanceTimersByTime(50_000);
  expect(load).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(60 * 60_000);
  expect(load.mock.calls.length).toBeGreaterThan(3 * 58);
  expect(load.mock.calls.length).toBeLessThan(3 * 62);
});

test("showing the window loads a crashed page at once, but not a running page", () => {
  const { window, load, die } = openWindow();
  for (let times = 0; times < 4; times++) die();
  expect(load).toHaveBeenCalledTimes(3);
  window.emit("show");
  // `show` has already cleared the waiting timer, so `focus` finds nothing to load.
  window.emit("focus");
  expect(load).toHaveBeenCalledTimes(4);
});

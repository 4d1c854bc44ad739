import type { BrowserWindow } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createBroadcast } from "./broadcast";

let lines: string[];
const write = (_scope: string, ...parts: unknown[]) => void lines.push(parts.join(" "));
const log = { log: write, warn: write, error: write };
const windowThat = (send: () => void, destroyed = false) =>
  ({ isDestroyed: () => destroyed, webContents: { send } }) as unknown as BrowserWindow;

beforeEach(() => {
  vi.useFakeTimers();
  lines = [];
});
afterEach(() => vi.useRealTimers());

test("messages of the bridge are dropped with a warning while there is no window, and frequent ones don't flood the log", () => {
  const broadcast = createBroadcast(() => null, log);
  broadcast("terminal:status:update", {});
  broadcast("terminal:bridge:state", "running");
  broadcast("terminal:bridge:state", "idle");
  for (let count = 0; count < 100; count++) broadcast("terminal:bridge:tick-event", {});
  vi.advanceTimersByTime(60_000);
  const text = (channel: string) => `${channel} DROPPED — kein Fenster (destroyed=null)`;
  const [state, tick] = [text("terminal:bridge:state"), text("terminal:bridge:tick-event")];
  expect(lines).toEqual([state, state, tick, `${tick} (×100 in 60 s)`]);
});

test("a page that can't be reached causes no error for the sender", () => {
  const send = vi.fn().mockImplementationOnce(() => {
    throw new Error("Object has been destroyed");
  });
  const broadcast = createBroadcast(() => windowThat(send), log);
  broadcast("terminal:bridge:tick-event", {});
  broadcast("terminal:bridge:tick-event", { bid: 1 });
  expect(send).toHaveBeenLastCalledWith("terminal:bridge:tick-event", { bid: 1 });
  expect(lines).toEqual(["terminal:bridge:tick-event send threw: Object has been destroyed"]);
  createBroadcast(() => windowThat(send, true), log)("terminal:bridge:log", {});
  expect(lines.at(-1)).toContain("(destroyed=true)");
});

import { EventEmitter } from "node:events";
import type { BrowserWindow } from "electron";
import { expect, test } from "vitest";
import { tellWindowState } from "./window-state";

const LOADED = "did-finish-load";

test.each([
  ["started into the tray", [LOADED], false],
  ["shown before its page listens", ["show", "focus", LOADED], true],
  ["hidden, and its page loaded anew", ["show", LOADED, "hide", LOADED], false],
  ["back from the taskbar", ["show", LOADED, "minimize", "restore"], true],
  ["a full screen back from the taskbar, on Windows", ["show", LOADED, "minimize", "enter-full-screen", "focus"], true],
  ["on another desktop of macOS", ["show", LOADED, "focus", "hide"], false],
])("a window %s", (_, events, seen) => {
  const heard: unknown[] = [];
  const webContents = Object.assign(new EventEmitter(), {
    send: (_channel: string, state: unknown) => heard.push(state),
  });
  const window = Object.assign(new EventEmitter(), { webContents });
  tellWindowState(window as unknown as BrowserWindow);
  for (const event of events) (event === LOADED ? webContents : window).emit(event);
  expect(heard.at(-1)).toEqual({ maximized: false, seen });
});

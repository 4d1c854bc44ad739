import { EventEmitter } from "node:events";
import type { BrowserWindow } from "electron";
import { expect, test } from "vitest";
import { tellWindowState } from "./window-state";

const LOADED = "did-finish-load";

test.each([
  ["started into the tray", [LOADED], false],
  ["shown before its page listens", ["show", "focus", LOADED], true],
  ["that is hidden while its page is loaded again", ["show", LOADED, "hide", LOADED], false],
  ["back from the taskbar", ["show", LOADED, "minimize", "restore"], true],
  [
    "in full screen that is back from the taskbar, on Windows",
    ["show", LOADED, "minimize", "enter-full-screen", "focus"],
    true,
  ],
  ["on another desktop of macOS", ["show", LOADED, "focus", "hide"], false],
  ["behind a locked screen", ["show", LOADED, "lock-screen"], false],
  ["in the tray when the screen is unlocked", ["show", LOADED, "hide", "lock-screen", "unlock-screen"], false],
  ["that is visible again when the screen is unlocked", ["show", LOADED, "lock-screen", "unlock-screen"], true],
])("the page knows whether the user can see its window: a window %s", (_, events, seen) => {
  const heard: unknown[] = [];
  const send = (_channel: string, state: unknown) => heard.push(state);
  const webContents = Object.assign(new EventEmitter(), { send });
  const window = Object.assign(new EventEmitter(), { webContents });
  const system = new EventEmitter();
  tellWindowState(window as unknown as BrowserWindow, system as never);
  // Emit each event on all three objects, because each object only has listeners for its own events.
  for (const event of events) for (const teller of [window, webContents, system]) teller.emit(event);
  expect(heard.at(-1)).toEqual({ maximized: false, seen });
});

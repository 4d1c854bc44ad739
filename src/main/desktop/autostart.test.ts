import { app } from "electron";
import { afterEach, beforeEach, expect, test } from "vitest";
import { isEnabled, launchedFromAutostart, setEnabled } from "./autostart";

const real = process.platform;
const runOn = (platform: string) => Object.defineProperty(process, "platform", { value: platform });

/** As Windows keeps them: by name, and by the program's id for an item without one. */
let registered: Map<string, { enabled: boolean }>;
const PROGRAM_ID = "com.brantel.terminal";
const shell = {
  getLoginItemSettings: () => ({
    openAtLogin: registered.has(PROGRAM_ID),
    launchItems: [...registered].map(([name, item]) => ({ name, ...item })),
    wasOpenedAtLogin: false,
  }),
  setLoginItemSettings: ({ openAtLogin, name = PROGRAM_ID }: { openAtLogin: boolean; name?: string }) => {
    if (openAtLogin) registered.set(name, { enabled: true });
    else registered.delete(name);
  },
};

beforeEach(() => {
  registered = new Map();
  Object.assign(app, shell);
});
afterEach(() => runOn(real));

test("on Windows what was switched on reads as on", () => {
  runOn("win32");
  expect([setEnabled(true), isEnabled()]).toEqual([true, true]);
  // Switched off in the system's own list.
  registered.set("BrantelTerminal", { enabled: false });
  expect(isEnabled()).toBe(false);
  expect([setEnabled(false), isEnabled()]).toEqual([true, false]);
});

test("on Linux there is none", () => {
  runOn("linux");
  expect([setEnabled(true), setEnabled(false), isEnabled()]).toEqual([false, false, false]);
  expect(registered.size).toBe(0);
});

test("only the whole switch tells of a start at login", () => {
  runOn("linux");
  expect(launchedFromAutostart(["program", "--x", "--autostart"])).toBe(true);
  expect(launchedFromAutostart(["program", "--autostart-later"])).toBe(false);
});

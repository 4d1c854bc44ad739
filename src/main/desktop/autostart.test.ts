import { app } from "electron";
import { afterEach, beforeEach, expect, test } from "vitest";
import { isEnabled, launchedFromAutostart, setEnabled } from "./autostart";

const real = process.platform;
const runOn = (platform: string) => Object.defineProperty(process, "platform", { value: platform });

/** The login items as Windows stores them: by name, or by the program's id if an item has no name. */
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

test("on Windows, a login item that was switched on is reported as on", () => {
  runOn("win32");
  expect([setEnabled(true), isEnabled()]).toEqual([true, true]);
  // The user has disabled the item in the settings of Windows.
  registered.set("BrantelTerminal", { enabled: false });
  expect(isEnabled()).toBe(false);
  expect([setEnabled(false), isEnabled()]).toEqual([true, false]);
});

test("on Linux, the start at login isn't available", () => {
  runOn("linux");
  expect([setEnabled(true), setEnabled(false), isEnabled()]).toEqual([false, false, false]);
  expect(registered.size).toBe(0);
});

test("a start at login is recognised only by the exact argument", () => {
  runOn("linux");
  expect(launchedFromAutostart(["program", "--x", "--autostart"])).toBe(true);
  expect(launchedFromAutostart(["program", "--autostart-later"])).toBe(false);
});

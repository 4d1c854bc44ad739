import { app } from "electron";
import { afterEach, beforeEach, expect, test } from "vitest";
import { isEnabled, launchedFromAutostart, setEnabled } from "./autostart";

const real = process.platform;
const runOn = (platform: string) => Object.defineProperty(process, "platform", { value: platform });

/** Windows finds a login item only by the arguments that it was made with. */
let registered: string | null;
const shell = {
  getLoginItemSettings: (options?: { args?: string[] }) => ({
    openAtLogin: registered === String(options?.args),
    wasOpenedAtLogin: false,
  }),
  setLoginItemSettings: ({ openAtLogin, args }: { openAtLogin: boolean; args?: string[] }) => {
    registered = openAtLogin ? String(args) : null;
  },
};

beforeEach(() => {
  registered = null;
  Object.assign(app, shell);
});
afterEach(() => runOn(real));

test("on Windows what was switched on reads as on", () => {
  runOn("win32");
  expect([setEnabled(true), isEnabled()]).toEqual([true, true]);
  expect([setEnabled(false), isEnabled()]).toEqual([true, false]);
});

test("on Linux there is none", () => {
  runOn("linux");
  expect([setEnabled(true), setEnabled(false), isEnabled()]).toEqual([false, false, false]);
  expect(registered).toBeNull();
});

test("only the whole switch tells of a start at login", () => {
  runOn("linux");
  expect(launchedFromAutostart(["program", "--x", "--autostart"])).toBe(true);
  expect(launchedFromAutostart(["program", "--autostart-later"])).toBe(false);
});

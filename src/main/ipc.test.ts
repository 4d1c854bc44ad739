/*
 * Runs the page API's handlers without Electron's real IPC. `registerWith` gives `register` a fake
 * `handle` that keeps each handler in a map, and `call` looks one up there and runs it with an
 * event that passes for the program's own page. The fake sign-in services add their names to
 * `steps`, so a test can check which of them ran and in what order. The map and the list are
 * renewed before each test, so a test has to call `registerWith` before `call`.
 */
import type { BrowserWindow, IpcMain, IpcMainInvokeEvent } from "electron";
import { beforeEach, expect, test, vi } from "vitest";
import { INVOKE_CHANNEL_NAMES, type InvokeChannel } from "../page-api/channels";
import type { AuthStatus } from "../page-api/types";
import { PAGE_URL } from "./config";
import { type IpcServices, register } from "./ipc";
import { ensureWhitelisted } from "./ipc-registry";

type Handler = Parameters<IpcMain["handle"]>[1];

/**
 * The caller check compares `sender` with the window's `webContents` by identity, so `window` and
 * `own` must share this one object.
 */
const webContents = {};
const window = { webContents, isDestroyed: () => false, hide: vi.fn() } as unknown as BrowserWindow;
const mainFrame = { url: PAGE_URL, parent: null };
const own = { sender: webContents, senderFrame: mainFrame };

let handlers: Map<string, Handler>;
let steps: string[];
/**
 * Makes a fake service that notes its name when it is called, not when it is created, and then
 * resolves with the given answer.
 */
const step =
  <T>(name: string, answer?: T) =>
  async () => {
    steps.push(name);
    return answer as T;
  };

function registerWith(services: Partial<IpcServices> = {}) {
  const auth: IpcServices["auth"] = {
    checkAuthStatus: step("check", { authenticated: true, userId: "u" } as AuthStatus),
    openLoginModal: step("login", { closed: true, reason: "user-closed" } as const),
    logout: step("logout", { ok: false, error: "no_csrf" } as const),
  };
  const marketStreams = { start: () => true, stop: () => {} };
  // The test's services are spread last, so they replace the defaults. By default the optional
  // services are missing.
  register(
    { window: { get: () => window }, auth, marketStreams, ...services },
    {
      handle: (channel, handler) => {
        // Electron refuses a second handler for a channel. A plain map would silently replace the
        // first one, so the fake throws too.
        if (handlers.has(channel)) throw new Error(`registered twice: ${channel}`);
        handlers.set(channel, handler);
      },
    },
  );
}
const call = (channel: InvokeChannel, event: unknown = own, ...args: unknown[]) =>
  handlers.get(channel)?.(event as IpcMainInvokeEvent, ...args);

beforeEach(() => {
  handlers = new Map();
  steps = [];
});

test("every channel of the page API is registered, and no others", () => {
  registerWith();
  // Sorting ignores the order of registration. The copies matter because `sort` changes its array
  // in place.
  expect([...handlers.keys()].sort()).toEqual([...INVOKE_CHANNEL_NAMES].sort());
  expect(() => ensureWhitelisted("terminal:x")).toThrow("IPC channel not whitelisted: terminal:x");
});

// Each case spoils one property of `own` and leaves the others valid, so each condition of the
// caller check is tested alone.
test.each([
  [
    "a sign-in page in the main window",
    { ...own, senderFrame: { ...mainFrame, url: "https://app.brantel.test/login" } },
  ],
  ["another file", { ...own, senderFrame: { ...mainFrame, url: "file:///tmp/index.html" } }],
  ["a frame inside the page", { ...own, senderFrame: { ...mainFrame, parent: mainFrame } }],
  ["another window", { ...own, sender: {} }],
  ["a frame that is gone", { ...own, senderFrame: null }],
])("%s is not answered", async (_name, event) => {
  const bridge = { call: vi.fn(), getState: vi.fn(), getRun: vi.fn(), getLastStatus: vi.fn(), isRunning: vi.fn() };
  registerWith({ bridge });
  expect(await call("terminal:bridge:trade", event, { action: "buy" })).toEqual({ error: "caller not allowed" });
  expect(await call("terminal:api:check-auth", event)).toEqual({ error: "caller not allowed" });
  // An error answer alone wouldn't prove that nothing happened, so this also checks that neither
  // the bridge nor the sign-in service was reached.
  expect([bridge.call.mock.calls, steps]).toEqual([[], []]);
});

test("a bridge request returns a record that tells success from failure", async () => {
  const bridge = {
    call: vi.fn(),
    getState: vi.fn(),
    getRun: vi.fn(),
    getLastStatus: () => null,
    isRunning: () => false,
  };
  registerWith({ bridge });
  bridge.call.mockResolvedValueOnce({ bars: [] }).mockRejectedValueOnce(new Error("bridge not running"));
  expect(await call("terminal:bridge:history", own, { count: 5 })).toEqual({ ok: true, result: { bars: [] } });
  expect(await call("terminal:bridge:history-deals")).toEqual({ ok: false, error: "bridge not running" });
  // The second request had no parameters, and the bridge gets an empty record instead of
  // undefined.
  expect(bridge.call.mock.calls).toEqual([
    ["history", { count: 5 }],
    ["history_deals", {}],
  ]);
  // With no last status and a stopped bridge, the answer is null, without a request to the bridge.
  expect(await call("terminal:bridge:get-status")).toBeNull();
});

test("handlers also answer if their services are missing", async () => {
  registerWith();
  // `trade` answers in the record with `ok`, but `version` isn't a bridge mutation, so its failure
  // has just `error`.
  expect(await call("terminal:bridge:trade")).toEqual({ ok: false, error: "bridge-subprocess not initialised" });
  expect(await call("terminal:bridge:version")).toEqual({ error: "bridge-subprocess not initialised" });
  expect(await call("terminal:bridge:start")).toEqual({ ok: false, reason: "no_lifecycle" });
  expect(await call("terminal:bridge:get-state")).toEqual({ state: "idle" });
  expect(await call("terminal:crypto:strom:start")).toBe(false);
});

test("a sign-out also stops the bridge, even if the server refuses the sign-out, and returns the server's answer", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  registerWith({
    refreshAdminRole: () => void steps.push("role"),
    stopBridge: async () => {
      // The step is noted before the error is thrown, so `steps` shows that the stop was tried.
      steps.push("stop");
      throw new Error("stuck");
    },
  });
  expect(await call("terminal:auth:logout")).toEqual({ ok: false, error: "no_csrf" });
  expect(steps).toEqual(["logout", "role", "stop"]);
});

test("the menu uses the page's labels, and the text key if a label is missing", async () => {
  const applyMenu = vi.fn();
  registerWith({ applyMenu });
  expect(await call("terminal:menu:rebuild", own, null)).toBe(true);
  expect(applyMenu).not.toHaveBeenCalled();
  await call("terminal:menu:rebuild", own, { a: "A", b: "" });
  const t = applyMenu.mock.calls[0]?.[0];
  // An empty label such as `b` counts as missing, just like `c`, which isn't in the record at all.
  expect(["a", "b", "c"].map(t)).toEqual(["A", "b", "c"]);
});

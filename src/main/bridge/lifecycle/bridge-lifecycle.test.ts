import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AuthStatus, LifecycleResult } from "../../../page-api/types";
import { createKeyFixture } from "../../testing/bridge-keys";
import { type BridgeLifecycle, createBridgeLifecycle } from "./bridge-lifecycle";

let fixture: ReturnType<typeof createKeyFixture>;
let lifecycle: BridgeLifecycle;
let auth: AuthStatus;
let checkAuth: () => Promise<AuthStatus>;
let notes: string[];

const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
/** Creates an operation that waits until the test completes it or lets it fail. */
function hold() {
  let release = () => {};
  let fail = (_error: Error) => {};
  const held = new Promise<void>((resolve, reject) => {
    release = resolve;
    fail = reject;
  });
  return { wait: () => held, release, fail };
}

beforeEach(() => {
  vi.useFakeTimers();
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  fixture = createKeyFixture();
  auth = { authenticated: true, userId: "anna" };
  checkAuth = async () => auth;
  notes = [];
  const { manager } = fixture;
  const keys = fixture.createKeys();
  manager.onState = keys.noteState;
  lifecycle = createBridgeLifecycle({
    getManager: () => manager,
    keys,
    checkAuthStatus: () => checkAuth(),
    refreshAdminRole: () => {},
    triggerAfterLogin: () => notes.push("update cycle"),
    log: fixture.silent,
  });
});
afterEach(() => {
  vi.useRealTimers();
  fixture.dispose();
});

test("at the program's start, the bridge starts with its key, and a start by the page joins this start", async () => {
  const auto = lifecycle.autoStartBridgeWithRetry();
  const start = hold();
  fixture.manager.starting = start.wait;
  await wait(500);
  const page = lifecycle.startBridgeWithAuth();
  start.release();
  expect(await page).toEqual({ ok: true });
  await auto;
  expect(fixture.manager.log).toEqual(["start", "key key-1"]);
  expect(notes).toEqual(["update cycle"]);
  expect(fixture.reports).toEqual(["start ok"]);
});

test("without a sign-in, the bridge starts without a key after six attempts, and gets a key after the sign-in", async () => {
  auth = { authenticated: false, userId: null };
  const auto = lifecycle.autoStartBridgeWithRetry();
  await wait(71_499);
  expect(fixture.manager.log).toEqual([]);
  await wait(1);
  await auto;
  expect(fixture.manager.log).toEqual(["start"]);
  await lifecycle.startBridgeWithAuth();
  expect(fixture.manager.log).toEqual(["start", "key key-1"]);
});

test.each(["signed in by hand and out again", "signed out while the server still confirmed the session"])(
  "the automatic start doesn't start the bridge for a user who has %s",
  async (story) => {
    const confirmed = hold();
    auth = { authenticated: false, userId: null };
    const auto = lifecycle.autoStartBridgeWithRetry();
    if (story.startsWith("signed in")) await lifecycle.startBridgeWithAuth();
    else {
      checkAuth = async () => {
        await confirmed.wait();
        return { authenticated: true, userId: "anna" };
      };
      await wait(500);
    }
    await lifecycle.stopBridgeCleanly();
    const starts = fixture.manager.log.filter((entry) => entry === "start").length;
    confirmed.release();
    await wait(120_000);
    await auto;
    expect(fixture.manager.log.filter((entry) => entry === "start")).toHaveLength(starts);
  },
);

test("a bridge that comes up by itself after a failed start gets its key", async () => {
  fixture.manager.starting = async () => {
    throw new Error("bridge exited before ready");
  };
  const failure = { ok: false, reason: "start_failed", error: "bridge exited before ready" };
  expect(await lifecycle.startBridgeWithAuth()).toEqual(failure);
  fixture.manager.enter("running");
  await wait();
  expect(fixture.manager.log).toEqual(["start", "key key-1"]);
});

test("a bridge without a key returns the reason, and asks for a key again later", async () => {
  fixture.server.answer = { status: 503, ok: false };
  expect(await lifecycle.startBridgeWithAuth()).toEqual({ ok: false, reason: "server_error", status: 503 });
  fixture.server.answer = null;
  await wait(45_000);
  expect(fixture.manager.log).toEqual(["start", "key key-2"]);
  expect(fixture.reports).toEqual(["start server_error", "retry ok"]);
});

test("a sign-out waits for a running start, rejects new starts, and deletes the key", async () => {
  const start = hold();
  const stop = hold();
  fixture.manager.starting = start.wait;
  fixture.manager.stopping = stop.wait;
  const started = lifecycle.startBridgeWithAuth();
  const signOut = lifecycle.stopBridgeCleanly();
  expect(lifecycle.stopBridgeCleanly()).toBe(signOut);
  expect(await lifecycle.startBridgeWithAuth()).toEqual({ ok: false, reason: "stop_inflight" });
  start.release();
  expect(await started).toEqual({ ok: true });
  stop.fail(new Error("stuck"));
  expect(await signOut).toEqual({ ok: false, reason: "stop_failed", error: "stuck" });
  expect(fixture.manager.log).toEqual(["start", "key key-1", "stop"]);
  expect(fixture.files()).toEqual([]);
});

test("a push that ends after the sign-out can't store the key again", async () => {
  const answer = hold();
  fixture.server.hold = answer.wait;
  fixture.manager.enter("running");
  fixture.server.answer = { status: 500, ok: false };
  answer.release();
  await lifecycle.startBridgeWithAuth();
  const late = hold();
  fixture.server.hold = late.wait;
  fixture.server.answer = null;
  await wait(45_000);
  const signOut = lifecycle.stopBridgeCleanly();
  await wait();
  late.release();
  expect(await signOut).toEqual({ ok: true });
  expect(fixture.files()).toEqual([]);
});

test.each([
  ["the server issues no key", hold().wait, async () => {}],
  ["the bridge doesn't get ready", async () => {}, hold().wait],
])("while %s, a sign-out or a quit doesn't wait long", async (_case, issuing, starting) => {
  fixture.server.hold = issuing;
  fixture.manager.starting = () => {
    const stopped = hold();
    fixture.manager.stopping = async () => stopped.fail(new Error("stopped"));
    return Promise.race([starting(), stopped.wait()]);
  };
  void lifecycle.startBridgeWithAuth();
  await wait();
  const signOut = lifecycle.stopBridgeCleanly();
  await wait(3_000);
  expect(await signOut).toEqual({ ok: true });
  void lifecycle.startBridgeWithAuth();
  await wait();
  const quit = lifecycle.beginTerminalShutdown("quit");
  await wait(3_000);
  await quit;
  expect(fixture.manager.log.at(-1)).toBe("stop");
  expect(fixture.files()).toEqual([]);
});

test("a restart for an update doesn't interrupt connected accounts or other operations", async () => {
  const { manager } = fixture;
  const reason = async () => (await lifecycle.restartBridgeForUpdate("0.3.81")).reason;
  expect(await reason()).toBe("not_running");
  manager.enter("running");
  manager.lastStatus = { connections: [{ id: "a", label: "", platform: "mt5", enabled: true, state: "connected" }] };
  expect(await reason()).toBe("busy_connections");
  manager.lastStatus = null;
  const stop = hold();
  manager.stopping = stop.wait;
  // The page reacts to the state `idle` with a start.
  let refused: Promise<LifecycleResult> | undefined;
  const { onState } = manager;
  manager.onState = (state) => {
    onState(state);
    if (state === "idle") refused = lifecycle.startBridgeWithAuth();
  };
  const restart = lifecycle.restartBridgeForUpdate("0.3.81");
  expect(await refused).toEqual({ ok: false, reason: "update_restart_inflight" });
  expect(await reason()).toBe("update_restart_inflight");
  stop.release();
  expect(await restart).toEqual({ ok: true });
  expect(manager.log).toEqual(["stop", "start"]);
});

test("if the bridge doesn't get ready after an update, it is started again", async () => {
  const { manager } = fixture;
  manager.enter("running");
  manager.starting = async () => {
    manager.starting = async () => {};
    throw new Error("Bridge ready timeout (10000ms)");
  };
  expect(await lifecycle.restartBridgeForUpdate("0.3.81")).toEqual({
    ok: false,
    reason: "restart_failed",
    error: "Bridge ready timeout (10000ms)",
  });
  expect(manager.log).toEqual(["stop", "start", "start"]);
  expect(manager.state).toBe("running");
});

test.each(["stopBridgeCleanly", "beginTerminalShutdown"] as const)(
  "%s takes precedence over a restart for an update",
  async (end) => {
    const { manager } = fixture;
    manager.enter("running");
    const start = hold();
    manager.starting = start.wait;
    const restart = lifecycle.restartBridgeForUpdate("0.3.81");
    await wait();
    const ended = lifecycle[end]("quit");
    await wait();
    start.fail(new Error("bridge exited before ready"));
    expect(await restart).toEqual({ ok: false, reason: "stop_inflight" });
    await ended;
    expect(manager.state).not.toBe("running");
    expect(manager.log.filter((entry) => entry === "start")).toHaveLength(1);
  },
);

test("after the shutdown has begun, nothing starts the bridge again", async () => {
  const { manager } = fixture;
  const start = hold();
  manager.starting = start.wait;
  const started = lifecycle.startBridgeWithAuth();
  const shutdown = lifecycle.beginTerminalShutdown("update");
  expect(lifecycle.beginTerminalShutdown("quit")).toBe(shutdown);
  start.release();
  await started;
  await shutdown;
  expect(manager.log).toEqual(["start", "key key-1", "stop"]);
  expect(fixture.files()).toEqual(["bridge-key.enc"]);
  expect(await lifecycle.startBridgeWithAuth()).toEqual({ ok: false, reason: "terminal_shutdown" });
  expect(await lifecycle.restartBridgeForUpdate("")).toEqual({ ok: false, reason: "terminal_shutdown" });
  expect(await lifecycle.stopBridgeCleanly()).toEqual({ ok: true, reason: "terminal_shutdown" });
  expect(fixture.files()).toEqual([]);
});

test("if an update can't be installed, the bridge starts again with its key, unless the user quits", async () => {
  await lifecycle.startBridgeWithAuth();
  await lifecycle.beginTerminalShutdown("update");
  const resumed = lifecycle.resumeAfterFailedUpdate();
  await wait(500);
  await resumed;
  expect(fixture.manager.log).toEqual(["start", "key key-1", "stop", "start", "key key-1"]);

  void lifecycle.beginTerminalShutdown("update");
  void lifecycle.beginTerminalShutdown("quit");
  await lifecycle.resumeAfterFailedUpdate();
  await wait(120_000);
  expect(fixture.manager.state).toBe("idle");
});

import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { EventEmitter } from "node:events";
import { PassThrough } from "node:stream";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BridgeSubprocessManager } from "./bridge-subprocess";

/** A fake bridge process that does only what the test tells it to do. */
class FakeProcess extends EventEmitter {
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly signals: string[] = [];
  alive = true;

  constructor(
    readonly pid: number | undefined,
    private readonly endsOn: string[],
  ) {
    super();
  }
  kill(signal: string) {
    this.signals.push(signal);
    if (this.endsOn.includes(signal)) this.exit(null, signal);
  }
  exit(code: number | null, signal: string | null = null) {
    this.alive = false;
    this.emit("exit", code, signal);
  }
  requests(): { id: string; method: string; params?: unknown }[] {
    const text = String(this.stdin.read() ?? "");
    return text
      .split("\n")
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  }
  async say(...messages: object[]) {
    this.stdout.write(messages.map((message) => `${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`).join(""));
    await settle();
  }
}

let processes: FakeProcess[];
let endsOn: string[];
let endsOthers: boolean;
let nextPid: () => number | undefined;
let lines: string[];
let failedStarts: string[];
let manager: BridgeSubprocessManager;

const settle = () => vi.advanceTimersByTimeAsync(0);
const living = () => processes.filter((process) => process.alive);
const current = () => processes.at(-1) as FakeProcess;
/** Returns the result of a promise or its error message, so that a test can check either of them later. */
const outcome = (promise: Promise<unknown>) =>
  promise.then(
    (value) => value ?? "ok",
    (error: Error) => error.message,
  );

async function startReady(): Promise<FakeProcess> {
  const start = manager.start();
  await settle();
  current().stderr.write("JSON-RPC Server bereit\n");
  await start;
  return current();
}

beforeEach(() => {
  vi.useFakeTimers();
  processes = [];
  endsOn = ["SIGTERM", "SIGKILL"];
  endsOthers = true;
  nextPid = () => processes.length + 1;
  lines = [];
  failedStarts = [];
  const write = (scope: string, ...parts: unknown[]) => {
    lines.push([scope, ...parts.map((part) => (typeof part === "string" ? part : JSON.stringify(part)))].join(" "));
  };
  manager = new BridgeSubprocessManager({
    resolveSpawn: () => ({ command: "bridge", args: ["--terminal-mode"], env: {}, version: "0.3.80" }),
    killStaleBridgeProcesses: async () => {
      expect(living()).toEqual([]);
      return endsOthers;
    },
    spawn: () => {
      const process = new FakeProcess(nextPid(), endsOn);
      processes.push(process);
      return process as unknown as ChildProcessWithoutNullStreams;
    },
    noteFailedStart: (version) => failedStarts.push(version),
    log: { log: write, warn: write, error: write },
  });
});
afterEach(() => {
  vi.useRealTimers();
});

test("responses reach their requests, however they are cut, and whether their ids are numbers or strings", async () => {
  const bridge = await startReady();
  bridge.requests();
  const first = manager.call("symbols", { connection_id: "a" });
  const second = outcome(manager.call("trade"));
  const [symbols, trade] = bridge.requests();
  expect(symbols).toEqual({ jsonrpc: "2.0", id: "1", method: "symbols", params: { connection_id: "a" } });

  const bytes = Buffer.from(`{"jsonrpc":"2.0","id":1,"result":"Übersicht"}\r\n\n`);
  bridge.stdout.write(bytes.subarray(0, 32));
  await settle();
  bridge.stdout.write(bytes.subarray(32));
  expect(await first).toBe("Übersicht");

  await bridge.say({ id: "99", result: 1 }, { id: trade?.id, error: { code: -32000, message: "not_connected" } });
  expect(await second).toBe("not_connected");
});

test("a message on standard output also means ready, and the probe asks for such a message", async () => {
  const start = outcome(manager.start());
  await vi.advanceTimersByTimeAsync(3_000);
  expect(
    current()
      .requests()
      .map(({ id }) => id),
  ).toEqual(["__ready_probe__", "__ready_probe__", "__ready_probe__"]);
  current().stdout.write('JSON-RPC Server bereit\n{"jsonrpc":"1.0"}\n5\n');
  await settle();
  expect(manager.getState()).toBe("starting");
  const seen: unknown[] = [];
  manager.on("status", () => seen.push(manager.getState()));
  await current().say({ method: "event.status_changed", params: { connections: [] } });
  expect(await start).toBe("ok");
  expect(seen).toEqual(["running"]);
  expect(manager.getLastStatus()).toEqual({ connections: [] });
});

test("a start after a missed deadline waits for the old process, whose end then has no effect", async () => {
  endsOn = ["SIGKILL"];
  const first = outcome(manager.start());
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await first).toBe("Bridge ready timeout (10000ms)");
  expect(manager.getState()).toBe("crashed");

  const second = outcome(manager.start());
  await vi.advanceTimersByTimeAsync(1_900);
  expect(processes).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(200);
  expect(processes).toHaveLength(2);
  expect(living()).toEqual([current()]);
  current().stderr.write("JSON-RPC Server bereit\n");
  expect(await second).toBe("ok");
  await vi.advanceTimersByTimeAsync(12_000);
  expect(manager.getState()).toBe("running");
  expect(processes).toHaveLength(2);
});

test("a stop ends a start that still waits for the old process", async () => {
  endsOn = [];
  const first = outcome(manager.start());
  await vi.advanceTimersByTimeAsync(10_000);
  await first;
  const second = outcome(manager.start());
  const stop = outcome(manager.stop());
  expect(await second).toBe("bridge exited before ready (code=null, signal=null)");
  await vi.advanceTimersByTimeAsync(5_000);
  expect(await stop).toBe("ok");
  expect(processes).toHaveLength(1);
  expect(manager.getState()).toBe("idle");
});

test("a stopped start ends when the next start begins, and its deadline has no effect on the next start", async () => {
  endsOn = [];
  const first = outcome(manager.start());
  await vi.advanceTimersByTimeAsync(5_000);
  const stop = manager.stop();
  const second = outcome(manager.start());
  expect(await first).toBe("bridge exited before ready (code=null, signal=null)");
  current().exit(0);
  await stop;
  await vi.advanceTimersByTimeAsync(8_000);
  expect(manager.getState()).toBe("starting");
  current().stderr.write("JSON-RPC Server bereit\n");
  expect(await second).toBe("ok");
});

test("a program that can't be started fails at the deadline, and doesn't block a later start", async () => {
  nextPid = () => undefined;
  const first = outcome(manager.start());
  await settle();
  current().alive = false;
  current().emit("error", new Error("spawn bridge ENOENT"));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await first).toBe("Bridge ready timeout (10000ms)");
  nextPid = () => 7;
  await startReady();
  expect(manager.getState()).toBe("running");
});

test("a version that the system refuses to start counts as a failed start, so that an earlier version replaces it", async () => {
  nextPid = () => {
    throw new Error("spawn UNKNOWN");
  };
  expect(await outcome(manager.start())).toBe("spawn UNKNOWN");
  expect(failedStarts).toEqual(["0.3.80"]);
});

test("a crash fails all open requests, and the bridge is restarted without end, first quickly and then slowly", async () => {
  await startReady();
  const pending = outcome(manager.call("history"));
  for (const delay of [1_500, 2_500, 4_500, 60_000, 120_000, 300_000, 300_000]) {
    const count = processes.length;
    current().exit(3);
    expect(manager.getState()).toBe(delay < 60_000 ? "crashed" : "error");
    await vi.advanceTimersByTimeAsync(delay - 1);
    expect(processes).toHaveLength(count);
    await vi.advanceTimersByTimeAsync(1);
    expect(processes).toHaveLength(count + 1);
  }
  expect(await pending).toBe("bridge exited (code=3, signal=null)");
  current().stderr.write("JSON-RPC Server bereit\n");
  await settle();
  for (let second = 0; second < 20; second++) {
    await vi.advanceTimersByTimeAsync(1_000);
    await current().say({ method: "event.account", params: {} });
  }
  // The bridge has run long enough, so its next crash counts as the first one.
  current().exit(3);
  await vi.advanceTimersByTimeAsync(1_500);
  expect(living()).toEqual([current()]);
});

test("a restart that takes too long is followed by another restart", async () => {
  await startReady();
  current().exit(null, "SIGKILL");
  await vi.advanceTimersByTimeAsync(1_500 + 10_000);
  expect(manager.getState()).toBe("crashed");
  expect(failedStarts).toEqual(["0.3.80"]);
  await vi.advanceTimersByTimeAsync(2_500);
  current().stderr.write("JSON-RPC Server bereit\n");
  await settle();
  expect(manager.getState()).toBe("running");
  expect(living()).toEqual([current()]);
});

test("a bridge that hangs with an order is killed before it can read the order, and replaced", async () => {
  const bridge = await startReady();
  const trade = outcome(manager.call("trade"));
  await vi.advanceTimersByTimeAsync(14_000);
  expect(bridge.signals).toEqual(["SIGKILL"]);
  expect(bridge.stdin.destroyed).toBe(true);
  expect(await trade).toBe("bridge exited (code=null, signal=SIGKILL)");
  await vi.advanceTimersByTimeAsync(1_500);
  expect(living()).toEqual([current()]);
});

test("each program gets its own run id, and says whether an earlier program may still be running", async () => {
  const runs = [];
  // On Windows, reading the list of processes can take too long right after the computer has started.
  for (endsOthers of [false, true, false]) {
    await startReady();
    runs.push(manager.getRun());
    current().exit(1);
  }
  expect(runs.map((run) => run?.hasOthers)).toEqual([true, false, true]);
  expect(new Set(runs.map((run) => run?.run)).size).toBe(3);
});

test("the accounts of a bridge that has ended are known, but not connected", async () => {
  const account = { id: "a", label: "Demo", platform: "mt5", enabled: true };
  const off = { ...account, id: "b", state: "login_required" };
  const bridge = await startReady();
  const connections = [null, { id: "c", state: {} }, { ...account, state: "connected" }, off];
  await bridge.say({ method: "event.status_changed", params: { server: { state: "connected" }, connections } });
  expect(manager.getLastStatus()?.connections?.map(({ state }) => state)).toEqual(["connected", "login_required"]);
  bridge.exit(1);
  const ended = (state: string, first: string) => ({
    bridge: { state },
    server: { state: "disconnected" },
    connections: [{ ...account, state: first }, off],
  });
  expect(manager.getLastStatus()).toEqual(ended("crashed", "reconnecting"));
  await startReady();
  expect(manager.getLastStatus()).toEqual(ended("running", "reconnecting"));
  void manager.stop();
  expect(manager.getLastStatus()).toEqual(ended("idle", "stopped"));
});

test("the response to `status` is used, too, and accounts that the next program hasn't reported yet are reconnecting", async () => {
  const account = (id: string, state = "connected") => ({ id, label: id, platform: "mt5", enabled: true, state });
  const states = () => manager.getLastStatus()?.connections?.map(({ id, state }) => `${id} ${state}`);
  const bridge = await startReady();
  bridge.requests();
  const status = manager.call("status");
  await bridge.say({ id: bridge.requests()[0]?.id, result: { connections: [account("a"), account("b")] } });
  await status;
  bridge.exit(1);
  expect(states()).toEqual(["a reconnecting", "b reconnecting"]);

  const next = await startReady();
  const tell = (...connections: object[]) => next.say({ method: "event.status_changed", params: { connections } });
  const told: unknown[] = [];
  manager.on("status", ({ connections }) => told.push(connections?.length));
  await tell();
  expect(states()).toEqual(["a reconnecting", "b reconnecting"]);
  await tell(account("a"));
  expect(states()).toEqual(["a connected", "b reconnecting"]);
  expect(told).toEqual([2, 2]);
  // A reported account is removed when the program no longer lists it. An account that is never reported is removed
  // later.
  await tell();
  expect(states()).toEqual(["b reconnecting"]);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(states()).toEqual([]);
});

test("a pending restart after a crash never starts a bridge that was started and stopped in the meantime", async () => {
  await startReady();
  current().exit(1);
  await startReady();
  const stop = manager.stop();
  current().exit(0);
  await stop;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(living()).toEqual([]);
  expect(manager.getState()).toBe("idle");
});

test("a stop fails the open requests, asks the bridge to end, then terminates it, then kills it", async () => {
  endsOn = [];
  const bridge = await startReady();
  const pending = outcome(manager.call("trade"));
  bridge.requests();
  const states: string[] = [];
  manager.on("state", (state) => states.push(state));
  const stop = outcome(manager.stop());
  expect(await pending).toBe("bridge stopping");
  expect(bridge.requests()).toEqual([{ jsonrpc: "2.0", id: "sh", method: "shutdown" }]);
  expect(await outcome(manager.stop())).toBe("ok");
  await vi.advanceTimersByTimeAsync(7_000);
  expect(bridge.signals).toEqual(["SIGTERM"]);
  await vi.advanceTimersByTimeAsync(2_500);
  expect(bridge.signals).toEqual(["SIGTERM", "SIGKILL"]);
  expect(await stop).toBe("ok");
  expect(states).toEqual(["idle"]);
});

test("no request waits forever: without a response it times out, and with a closed input it fails at once", async () => {
  const bridge = await startReady();
  const silent = outcome(manager.call("symbols"));
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await silent).toBe("RPC timeout: method=symbols");
  await bridge.say({ id: "1", result: "late" });

  const broken = outcome(manager.call("tick"));
  bridge.stdin.destroy(new Error("write EPIPE"));
  await settle();
  expect(await outcome(manager.call("tick"))).toBe("bridge input closed");
  bridge.exit(1);
  expect(await broken).toBe("bridge exited (code=1, signal=null)");
  expect(await outcome(manager.call("tick"))).toBe("bridge not running (state=crashed)");
});

test("many closes at a slow broker don't time out while they are answered one after the other", async () => {
  const bridge = await startReady();
  const closes = ["1", "2", "3", "4"].map((ticket) => outcome(manager.call("trade", { ticket })));
  const ids = bridge.requests().map(({ id }) => id);
  for (const at of [1, 2]) {
    await vi.advanceTimersByTimeAsync(12_000);
    await bridge.say({ id: ids[at], result: { success: true } });
  }
  // The bridge has skipped the first order. So the answers to later orders don't extend the time limit of the first.
  expect(await closes[0]).toBe("RPC timeout: method=trade");
  const last = vi.fn();
  void closes[3]?.then(last);
  await vi.advanceTimersByTimeAsync(12_000);
  expect(last).not.toHaveBeenCalled();
  await bridge.say({ method: "event.tick", params: {} });
  await vi.advanceTimersByTimeAsync(3_000);
  expect(last).toHaveBeenCalledWith("RPC timeout: method=trade");
});

test("the time limits for an order and for a start don't run out while the computer sleeps", async () => {
  const runningFor = performance.now.bind(performance);
  let slept = 0;
  vi.spyOn(performance, "now").mockImplementation(() => runningFor() + slept);
  const start = outcome(manager.start());
  await settle();
  slept += 3_600_000;
  await vi.advanceTimersByTimeAsync(10_000);
  current().stderr.write("JSON-RPC Server bereit\n");
  expect(await start).toBe("ok");
  expect(failedStarts).toEqual([]);

  const bridge = current();
  bridge.requests();
  const order = outcome(manager.call("trade"));
  slept += 3_600_000;
  for (let second = 0; second < 16; second++) {
    await vi.advanceTimersByTimeAsync(1_000);
    await bridge.say({ method: "event.account", params: {} });
  }
  await bridge.say({ id: bridge.requests()[0]?.id, result: "filled" });
  expect(await order).toBe("filled");
});

test("frequent events aren't logged, and an error in a listener doesn't stop them", async () => {
  const bridge = await startReady();
  const before = lines.length;
  const ticks: unknown[] = [];
  manager.on("tick", (tick) => {
    ticks.push(tick);
    throw new Error("a view's fault");
  });
  manager.on("event", (event) => ticks.push(event.method));
  await bridge.say(
    { method: "event.tick", params: { symbol: "EURUSD" } },
    { method: "event.tick", params: { symbol: "XAUUSD" } },
    { method: "event.tick" },
  );
  expect(ticks).toEqual([{ symbol: "EURUSD" }, { symbol: "XAUUSD" }, "event.tick"]);
  expect(lines.slice(before).filter((line) => line.includes("EURUSD"))).toEqual([]);
});

test("repeated lines of the bridge take one log line with a count", async () => {
  const bridge = await startReady();
  for (const second of [1, 2, 3]) bridge.stderr.write(`2026-09-16 12:00:0${second},250 [WARNING] no price for X1\n`);
  bridge.stderr.write("2026-09-16 12:00:04,250 [WARNING] no price for X2\n");
  const repeated = () => lines.filter((line) => line.includes("no price for"));
  await vi.waitFor(() => expect(repeated()).toHaveLength(2));
  void manager.stop();
  expect(repeated()[2]).toContain("12:00:03,250 [WARNING] no price for X1 (×3 in 60 s)");
});

test("no secret in the bridge's output reaches the log or the page", async () => {
  const SECRET = "k".repeat(40);
  const bridge = await startReady();
  manager.on("log", (entry) => lines.push(entry.message));
  const call = manager.call("set_bridge_key", { bridge_key: SECRET });
  const refused = outcome(manager.call("logs"));
  bridge.stderr.write(`config {"bridge_key": "${SECRET}"}\n`);
  // This line is so long that the log cuts it inside the secret.
  bridge.stdout.write(`{"x":"${"x".repeat(460)}","bridge_key":"${SECRET}"\n`);
  await bridge.say(
    { id: "1", result: { bridge_key: SECRET } },
    { id: "2", error: { code: 1, message: `{"bridge_key":"${SECRET}"}${"x".repeat(1_000_000)}` } },
  );
  await call;
  await refused;
  expect(Math.max(...lines.map((line) => line.length))).toBeLessThan(3000);
  expect(lines.join("\n")).toContain("***redacted***");
  // Skip these lines, because only the real log masks secrets in records.
  const texts = lines.filter((line) => !/^bridge\.rpc (→ call|← result)/.test(line)).join("\n");
  expect(texts).not.toContain("kkkk");
});

import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { app } from "electron";
import { rolldown } from "rolldown";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type BridgeManagerOptions, BridgeSubprocessManager } from "../../src/main/bridge/bridge-subprocess";
import type { BridgeLifecycleState, BridgeStatusSnapshot, Tick } from "../../src/page-api/types";
import { createClock } from "../clock";
import { Lateness } from "../lateness";
import { createMarket } from "../market";
import { createMtAccounts, type MtAccounts } from "./accounts";
import { type BridgeLink, serveBridges } from "./link";
import { TERMINALS } from "./terminals";

// These tests start real processes, which takes longer while other tests are running.
vi.setConfig({ testTimeout: 20_000, hookTimeout: 20_000 });

let folder: string;
let program: string;
let accounts: MtAccounts;
let link: BridgeLink;
let options: Partial<BridgeManagerOptions>;
let manager: BridgeSubprocessManager;
let lines: string[];

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "bridge-program-"));
  program = join(folder, "bridge.cjs");
  const bundle = await rolldown({ input: join(import.meta.dirname, "packed.ts"), platform: "node" });
  await bundle.write({ file: program, format: "cjs", codeSplitting: false });
  await bundle.close();
});
afterAll(() => rmSync(folder, { recursive: true }));

beforeEach(async () => {
  const clock = createClock();
  const market = createMarket({ seed: 1, clock, alwaysOpen: true });
  accounts = createMtAccounts({ market, clock, connected: 2 });
  link = await serveBridges({ accounts, late: new Lateness() });
  lines = [];
  const write = (...parts: unknown[]) => lines.push(parts.map((part) => JSON.stringify(part)).join(" "));
  options = {
    resolveSpawn: () => ({
      command: process.execPath,
      args: [program, "--terminal-mode"],
      env: { KESTROVA_BRIDGE_WORLD_PORT: String(link.port) },
      version: null,
    }),
    log: { log: write, warn: write, error: write },
  };
  manager = new BridgeSubprocessManager(options);
});
afterEach(async () => {
  link.faults.ignoreShutdown = false;
  await manager.stop();
  await link.stop();
});

const state = (wanted: BridgeLifecycleState) =>
  new Promise<void>((resolve) => manager.on("state", (now) => now === wanted && resolve()));
const subscribe = () =>
  manager.call("subscribe_ticks", { connection_id: "mt5-1", symbols: ["BTCUSD"], priority: "active", subscriber: "t" });

test("an order reaches the account through the program, and updates of the account come back", async () => {
  await manager.start();
  const positions = new Promise((resolve) =>
    manager.on("positions", (event) => event.positions.length > 0 && resolve(event)),
  );
  const tick = new Promise<Tick>((resolve) => manager.on("tick", resolve));
  await subscribe();
  const command = { connection_id: "mt5-1", action: "buy", symbol: "BTCUSD", volume: 0.01, command_id: "one" };
  expect(await manager.call("trade", command)).toMatchObject({ success: true });
  expect(await positions).toMatchObject({ connection_id: "mt5-1", positions: [{ symbol: "BTCUSD", type: "buy" }] });
  expect(await tick).toMatchObject({ connection_id: "mt5-1", symbol: "BTCUSD" });
  await expect(manager.call("tick", { connection_id: "gone" })).rejects.toThrow("connection not found");
});

test("long answers, lines sent in two parts and numeric ids are read correctly", async () => {
  Object.assign(link.faults, { splitLines: true, numericIds: true, readyOnlyOnStdout: true });
  await manager.start();
  const [symbols, history] = await Promise.all([
    manager.call("symbols", { connection_id: "mt5-2" }),
    manager.call("history", { connection_id: "mt5-1", symbol: "EURUSD", timeframe: "M1", count: 5_000, from_pos: 0 }),
  ]);
  expect((symbols as { symbols: unknown[] }).symbols).toHaveLength(9_000);
  expect((history as { bars: unknown[] }).bars).toHaveLength(5_000);
});

test("an answer that is too long fails at once, without waiting for the timeout", async () => {
  await manager.start();
  link.faults.oversizedAnswer = true;
  await expect(manager.call("symbols", { connection_id: "mt5-2" })).rejects.toThrow("response too large");
  expect(await manager.call("symbols", { connection_id: "mt5-1" })).toMatchObject({ symbols: expect.anything() });
});

test("umlauts reach the bridge and come back", async () => {
  await manager.start();
  const terminal_path = TERMINALS.find(({ platform }) => platform === "mt4")?.path;
  await manager.call("connect", { platform: "mt4", terminal_path, label: "Jürgens Depot 🦊" });
  const { connections } = (await manager.call("status")) as BridgeStatusSnapshot;
  expect(connections?.at(-1)?.label).toBe("Jürgens Depot 🦊");
});

test("a killed bridge is restarted, without its earlier subscriptions", async () => {
  await manager.start();
  await subscribe();
  const [killed] = link.programs;
  const crashed = state("crashed");
  killed?.kill();
  await crashed;
  await state("running");
  expect(link.programs).toHaveLength(1);
  expect(link.programs[0]?.pid).not.toBe(killed?.pid);
  const ticks: Tick[] = [];
  manager.on("tick", (tick) => ticks.push(tick));
  await new Promise((resolve) => manager.once("account", resolve));
  expect(ticks).toEqual([]);
});

// Wine's taskkill ends only the named process and not its child processes.
test.skipIf(process.env.WINELOADER).each(["stop", "kill"] as const)(
  "a %s ends all processes of a hung bridge, and its last order isn't executed",
  async (end) => {
    await manager.start();
    const [program] = link.programs;
    const wakeUp = await program?.hang();
    const order = { connection_id: "mt5-1", action: "buy", symbol: "BTCUSD", volume: 0.01, command_id: "late" };
    const answer = manager.call("trade", order).catch((error: Error) => error.message);
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const ended = manager[end]();
    await vi.advanceTimersByTimeAsync(end === "stop" ? 7_000 : 0);
    vi.useRealTimers();
    await ended;
    expect(await answer).toMatch(/^bridge (stopping|exited)/);
    wakeUp?.();
    await vi.waitFor(() => expect(isAlive(program?.pid ?? 0)).toBe(false), 10_000);
    expect(accounts.positions("mt5-1")).toEqual([]);
  },
);

test.skipIf(process.platform === "win32")(
  "if the terminal crashes while its bridge hangs, the bridge's last order isn't executed after a restart",
  async () => {
    vi.spyOn(app, "getPath").mockReturnValue(folder);
    await manager.start();
    const [left] = link.programs;
    const wakeUp = await left?.hang();
    const order = { connection_id: "mt5-1", action: "buy", symbol: "BTCUSD", volume: 0.01, command_id: "late" };
    void manager.call("trade", order).catch(() => {});
    const next = new BridgeSubprocessManager(options);
    await next.start();
    wakeUp?.();
    await vi.waitFor(() => expect(isAlive(left?.pid ?? 0)).toBe(false), 10_000);
    await next.stop();
    expect(accounts.positions("mt5-1")).toEqual([]);
  },
);

test("a terminal that runs in a copy of another terminal's folder doesn't end the other's bridge", async () => {
  const copy = mkdtempSync(join(tmpdir(), "bridge-copy-"));
  onTestFinished(() => rmSync(copy, { recursive: true }));
  const getPath = vi.spyOn(app, "getPath").mockReturnValue(folder);
  await manager.start();
  cpSync(folder, copy, { recursive: true });
  getPath.mockReturnValue(copy);
  const next = new BridgeSubprocessManager(options);
  await next.start();
  await next.stop();
  expect(manager.getState()).toBe("running");
});

test("after a stop no bridge process is left, and the log never contains the key", async () => {
  link.faults.leakKey = true;
  await manager.start();
  const key = "a-key-that-must-stay-secret";
  const connected = new Promise((resolve) =>
    manager.on("status", (snapshot) => snapshot.server?.state === "connected" && resolve(snapshot)),
  );
  await manager.call("set_bridge_key", { bridge_key: key, server_url: "wss://bridge.kestrova.test/ws" });
  await connected;
  expect(link.isServerConnected()).toBe(true);
  await manager.stop();
  const pid = link.programs[0]?.pid;
  expect(pid === undefined || !isAlive(pid)).toBe(true);
  expect(link.keys).toEqual([key]);
  // Skip the lines of "bridge.rpc": the real log masks the keys in them, but this test replaces the log.
  expect(lines.filter((line) => !line.startsWith('"bridge.rpc"')).join("\n")).not.toContain(key);
});

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

import { existsSync } from "node:fs";
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import type { BridgeUpdateStatus } from "../src/page-api/types";
import { lineOf } from "../standins/electron/instance-lock.mjs";
import { launch } from "./harness";
import { accountState, LOCAL } from "./order-ticket";
import type { Terminal } from "./terminal";

const HOUR = 60 * 60 * 1000;
const MINUTE = 60 * 1000;
const READY_LIMIT = 10_000;
const ACCOUNT = LOCAL.id;

const processState = ({ page }: Terminal) =>
  page.evaluate(async () => (await window.terminal?.bridge.getState())?.state);

test("an order that a hanging bridge program hasn't read is never executed", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  const { bridges } = world;
  await expect.poll(() => accountState(terminal)).toBe("connected");
  const before = world.accounts.positions(ACCOUNT).length;
  const [hanging] = bridges.programs;
  const wakeUp = await hanging?.hang();
  // Keep the next bridge program from getting ready until the test has checked the account's state.
  bridges.faults.neverReady = true;
  const order = { connection_id: ACCOUNT, action: "buy", symbol: "EURUSD", volume: 0.1 };
  const answer = await page.evaluate((params) => window.terminal?.bridge.trade(params as never), order);
  expect(answer).toEqual({ ok: false, error: expect.stringMatching(/^bridge exited/) });
  expect(await accountState(terminal)).toBe("reconnecting");
  wakeUp?.();

  await expect.poll(() => bridges.programs.map(({ pid }) => pid !== hanging?.pid)).toEqual([true]);
  bridges.faults.neverReady = false;
  await terminal.passTime(READY_LIMIT);
  await expect.poll(() => accountState(terminal)).toBe("connected");
  expect(bridges.programs).toHaveLength(1);
  expect(world.accounts.positions(ACCOUNT)).toHaveLength(before);
});

test("the bridge comes back after a slow restart and after repeated crashes", async () => {
  const terminal = await launch({ now: Date.now() });
  const { bridges } = terminal.world;
  await expect.poll(() => accountState(terminal)).toBe("connected");

  bridges.faults.neverReady = true;
  bridges.programs[0]?.kill();
  await expect.poll(() => bridges.programs.length).toBe(0);
  await expect.poll(() => bridges.programs.length).toBe(1);
  bridges.faults.neverReady = false;
  await terminal.passTime(READY_LIMIT);
  await expect.poll(() => accountState(terminal)).toBe("connected");

  bridges.faults.exitAfterMs = 1;
  bridges.programs[0]?.kill();
  await expect.poll(() => processState(terminal)).toBe("error");
  expect(await accountState(terminal)).toBe("reconnecting");
  bridges.faults.exitAfterMs = null;
  await terminal.passTime(5 * MINUTE);
  await expect.poll(() => accountState(terminal)).toBe("connected");
  expect(bridges.mostAtOnce).toBe(1);
});

test("a broken bridge update that arrives during a connection doesn't harm the connection", async () => {
  const terminal = await launch({ now: Date.now(), bridgeVersion: "1.0.0" });
  const { page, world } = terminal;
  const { bridges, feed } = world;
  await expect.poll(() => accountState(terminal)).toBe("connected");
  await page.evaluate(() => {
    window.terminal?.bridge.onUpdateStatus((status) => Object.assign(window, { heard: status }));
  });
  const heard = () => page.evaluate(() => (window as unknown as { heard: BridgeUpdateStatus }).heard);
  for (const version of ["1.1.0", "1.2.0"]) {
    feed.publishBridge({ version, neverReady: true });
    await terminal.passTime(6 * HOUR);
    await expect.poll(heard).toEqual({ phase: "staged", version, reason: "busy_connections" });
  }

  bridges.programs[0]?.kill();
  for (const _broken of ["1.2.0", "1.1.0"]) {
    await expect.poll(() => bridges.programs.length).toBe(0);
    await expect.poll(() => bridges.programs.length).toBe(1);
    await terminal.passTime(READY_LIMIT);
  }
  await expect.poll(() => accountState(terminal)).toBe("connected");
  expect(await page.evaluate(() => window.terminal?.bridge.version())).toEqual({ version: "1.0.0" });

  // The broken version is still offered, but isn't installed again.
  await terminal.passTime(6 * HOUR);
  await expect.poll(heard).toEqual({ phase: "idle", note: "known_bad" });
  expect(await accountState(terminal)).toBe("connected");
});

test("if the server no longer accepts the computer's key, the terminal says so, and the user can renew it", async () => {
  const terminal = await launch({ now: Date.now() });
  const { page, shell, world } = terminal;
  const { bridges, server } = world;
  await expect.poll(bridges.isServerConnected).toBe(true);
  const others = [1, 2, 3].map(() => server.users.issueBridgeKey(server.users.demo));
  await expect.poll(shell.tray).toMatchObject({ tooltip: "Kestrova — Server nicht erreichbar" });
  const told = "Verbindungs-Dienst kommt nicht zum Server durch";
  const trayLater = async () => {
    await terminal.passTime(5 * MINUTE);
    return shell.tray();
  };
  await expect.poll(trayLater).toMatchObject({ tooltip: `Kestrova — ${told}` });
  await page.getByRole("contentinfo").getByText(told).waitFor();
  expect(new Set(bridges.keys).size).toBe(1);

  await shell.clickMenu("bridge.status");
  await page.getByRole("dialog").getByText(told).waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Computer anmelden" }).click();
  await expect.poll(bridges.isServerConnected).toBe(true);
  await expect.poll(() => page.getByText(told).count()).toBe(0);
  expect(others.map(server.users.acceptsBridgeKey)).toEqual([false, true, true]);
});

test("if the user starts the program while it quits, it starts again after the quit", async () => {
  const terminal = await launch();
  const { bridges } = terminal.world;
  await expect.poll(() => accountState(terminal)).toBe("connected");
  const line = lineOf(terminal.dataFolder);
  const first = terminal.pid;
  bridges.faults.ignoreShutdown = true;
  void terminal.shell.quit().catch(() => {});
  await terminal.startAgain();
  bridges.programs[0]?.kill();
  await terminal.ended();
  await expect.poll(() => bridges.programs.length).toBe(1);
  const second = Number(await text(connect(line)));
  expect(second).not.toBe(first);

  // End the second program here, because nothing else would end it.
  bridges.faults.ignoreShutdown = false;
  process.kill(second, "SIGTERM");
  await expect.poll(() => existsSync(line)).toBe(false);
});

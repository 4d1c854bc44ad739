import { expect, test } from "vitest";
import type { BridgeUpdateStatus } from "../src/page-api/types";
import { launch } from "./harness";

const HOUR = 60 * 60 * 1000;
const READY_LIMIT = 10_000;

test("only signed bridge updates are installed, and a version that never gets ready is rolled back", async () => {
  const terminal = await launch({ now: Date.now(), connected: 0, bridgeVersion: "1.0.0" });
  const { page, world } = terminal;
  const { feed, bridges } = world;
  const runningVersion = () =>
    page.evaluate(() => window.terminal?.bridge.version().then((answer) => (answer as { version?: string }).version));
  await expect.poll(runningVersion).toBe("1.0.0");
  await expect.poll(bridges.isServerConnected).toBe(true);

  await page.evaluate(() => {
    const heard: BridgeUpdateStatus[] = [];
    window.terminal?.bridge.onUpdateStatus((status) => heard.push(status));
    Object.assign(window, { heard });
  });
  const heard = () => page.evaluate(() => (window as unknown as { heard: BridgeUpdateStatus[] }).heard);
  const lastHeard = async () => (await heard()).at(-1);
  /** Publishes a version and passes 6 hours, because the program checks for bridge updates every 6 hours. */
  const offer = (version: string, neverReady = false) => {
    feed.publishBridge({ version, neverReady });
    return terminal.passTime(6 * HOUR);
  };

  feed.faults.flipped = "bridge-manifest";
  await offer("1.1.0");
  await expect.poll(lastHeard).toEqual({ phase: "error", message: "manifest_signature_invalid" });
  feed.faults.flipped = "bridge-package";
  await offer("1.1.0");
  await expect.poll(lastHeard).toEqual({ phase: "error", message: "sha256_mismatch" });
  expect(await runningVersion()).toBe("1.0.0");

  feed.faults.flipped = null;
  await offer("1.1.0");
  await expect.poll(lastHeard).toEqual({ phase: "updated", version: "1.1.0" });
  const phases = (await heard()).map(({ phase }) => phase);
  expect(phases.slice(-3)).toEqual(["verifying", "installing", "updated"]);
  expect(await runningVersion()).toBe("1.1.0");

  await offer("1.2.0", true);
  await expect.poll(() => page.evaluate(() => window.terminal?.bridge.getState())).toMatchObject({ state: "starting" });
  await expect.poll(() => bridges.programs.length).toBe(1);
  await terminal.passTime(READY_LIMIT);
  await expect.poll(lastHeard).toEqual({ phase: "error", version: "1.2.0", message: "update_rolled_back" });
  expect(await runningVersion()).toBe("1.1.0");
  await expect.poll(bridges.isServerConnected).toBe(true);
  expect(bridges.mostAtOnce).toBe(1);
});

import { spawn } from "node:child_process";
import { existsSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createFeed } from "../../../standins/feed";
import type { BridgeUpdateStatus } from "../../page-api/types";
import { bridgeWorld, tempFolder } from "../testing/bridge-world";
import { held } from "../testing/held-files";
import { BridgeUpdater } from "./bridge-updater";

vi.mock("node:fs", async (original) => (await import("../testing/held-files")).refuseHeld(await original()));

beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
});

const running = { getManager: () => ({ getState: () => "running" }) };

test("a signed bridge that can be started is installed", async () => {
  const program = join(tempFolder(), "program.cjs");
  writeFileSync(program, "console.log(process.argv[2], process.env.KESTROVA_BRIDGE_VERSION)");
  const { update, versions } = await bridgeWorld((options) => createFeed({ ...options, bridgeProgram: program }));
  expect(await update("1.2.0")).toEqual({ phase: "staged", version: "1.2.0", activeVersion: "1.2.0" });
  const binary = versions.resolveManagedBinary();
  const child = spawn(process.execPath, [binary?.path ?? "", "--terminal-mode"]);
  expect((await child.stdout.toArray()).join("")).toBe("--terminal-mode 1.2.0\n");
});

test.each([
  ["bridge-manifest", "manifest_signature_invalid"],
  ["bridge-package", "sha256_mismatch"],
] as const)("the %s is rejected if one byte was changed", async (flipped, message) => {
  const { update, feed, versions, root } = await bridgeWorld(createFeed);
  await update("1.0.0");
  feed.faults.flipped = flipped;
  expect(await update("1.1.0")).toMatchObject({ phase: "error", message, activeVersion: "1.0.0" });
  expect(versions.listVersionDirs().map(({ version }) => version)).toEqual(["1.0.0"]);
  expect(readdirSync(join(root, ".staging"))).toEqual([]);
});

test("an interrupted download leaves no files behind, and the next update works", async () => {
  const { update, feed, root } = await bridgeWorld(createFeed);
  feed.faults.dropAfterBytes = 200_000;
  expect(await update("1.0.0")).toMatchObject({ phase: "error", activeVersion: "0.0.0" });
  expect(readdirSync(join(root, ".staging"))).toEqual([]);
  feed.faults.dropAfterBytes = null;
  expect(await update("1.0.0")).toMatchObject({ phase: "staged" });
});

test("a virus scanner that blocks the new program doesn't make the update fail", async () => {
  const { update, versions, root } = await bridgeWorld(createFeed);
  held.set(join(root, ".staging", "1.0.0.partdir", versions.binaryName()), 3);
  expect(await update("1.0.0")).toMatchObject({ phase: "staged", activeVersion: "1.0.0" });
});

test("after a failed request, the feed is asked again half an hour later, even if the clock is set back", async () => {
  vi.useFakeTimers({ toFake: ["Date", "performance", "setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { versions, base } = await bridgeWorld(createFeed);
  const ask = vi.fn(() => {
    throw new Error("offline");
  });
  const updater = new BridgeUpdater(versions, ask, () => base);
  await updater.runCycle("interval");
  vi.setSystemTime(Date.now() - 30 * 24 * 60 * 60 * 1000);
  await updater.runCycle("interval");
  expect(ask).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(30 * 60 * 1000);
  expect(ask).toHaveBeenCalledTimes(2);
});

test("a version that doesn't get ready is replaced by the version before it", async () => {
  const { update, updater, versions, root } = await bridgeWorld(createFeed);
  await update("1.0.0");
  const requestRestart = vi.fn(async (version: string) => {
    versions.noteFailedStart(version);
    return { ok: false, reason: "restart_failed" };
  });
  updater.init({ ...running, requestRestart });
  const status = await update("1.1.0", { neverReady: true });
  updater.dispose();
  expect(status).toEqual({ phase: "error", version: "1.1.0", message: "update_rolled_back", activeVersion: "1.0.0" });
  expect(requestRestart).toHaveBeenCalledWith("1.1.0");
  expect(existsSync(join(root, "1.0.0"))).toBe(true);
});

test.each<[string, object, Partial<BridgeUpdateStatus>]>([
  ["has restarted with the update", { ok: true }, { phase: "updated" }],
  [
    "can't restart because it is trading",
    { ok: false, reason: "busy_connections" },
    { phase: "staged", reason: "busy_connections" },
  ],
  ["can't restart and gives no reason", { ok: false }, { phase: "staged", reason: "busy" }],
])("the status of an update if the running bridge %s", async (_case, result, expected) => {
  const { update, updater, runKey } = await bridgeWorld(createFeed);
  updater.init({ ...running, requestRestart: async () => result as { ok: boolean } });
  runKey.version.mockResolvedValue("0.9.0");
  expect(await update("1.0.0")).toMatchObject(expected);
  expect(runKey.pointTo).toHaveBeenCalledTimes(expected.phase === "updated" ? 1 : 0);
  updater.dispose();
});

test("the running bridge isn't restarted while a terminal update is ready", async () => {
  const { update, updater } = await bridgeWorld(createFeed);
  const requestRestart = vi.fn();
  updater.init({ ...running, requestRestart, isTerminalUpdateReady: () => true });
  expect(await update("1.0.0")).toMatchObject({ phase: "staged", reason: "deferred_terminal_update_ready" });
  expect(requestRestart).not.toHaveBeenCalled();
  updater.dispose();
});

test("each whole percent of a download is reported once", async () => {
  const { update, updater } = await bridgeWorld(createFeed);
  const heard: BridgeUpdateStatus[] = [];
  updater.init({ broadcast: (status) => heard.push(status) });
  await update("1.0.0");
  updater.dispose();
  const percents = heard.filter(({ phase }) => phase === "downloading").map(({ percent }) => percent);
  expect(percents).toEqual([...new Set(percents)]);
  expect([percents[0], percents.at(-1)]).toEqual([0, 100]);
  expect(heard.map(({ phase }) => phase).filter((phase) => phase !== "downloading")).toEqual([
    "checking",
    "verifying",
    "installing",
    "staged",
  ]);
});

test.each(["startup", "manual"] as const)(
  "after a check of the kind %s, the next one is half an hour later, unless the user asks",
  async (first) => {
    const { updater } = await bridgeWorld(createFeed);
    const heard = vi.fn();
    updater.init({ broadcast: heard });
    await updater.runCycle(first);
    expect(heard).toHaveBeenLastCalledWith({ phase: "idle", note: "no_manifest" });
    heard.mockClear();
    await updater.runCycle("after-login");
    expect(heard).not.toHaveBeenCalled();
    await Promise.all([updater.runCycle("manual"), updater.runCycle("manual")]);
    expect(heard).toHaveBeenCalledTimes(2);
    updater.dispose();
  },
);

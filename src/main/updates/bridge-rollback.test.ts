import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createFeed } from "../../../standins/feed";
import { resolveSpawn } from "../bridge/bridge-program";
import { BridgeSubprocessManager } from "../bridge/bridge-subprocess";
import { createBridgeLifecycle } from "../bridge/lifecycle/bridge-lifecycle";
import { createKeyFixture } from "../testing/bridge-keys";
import { bridgeWorld, tempFolder } from "../testing/bridge-world";

/** A bridge program that gets ready at once or never. It ends when its input ends or when it is asked to. */
const PROGRAM = `
if (!process.env.KESTROVA_BRIDGE_NEVER_READY) console.error("JSON-RPC Server bereit");
process.stdin.on("data", (line) => String(line).includes("shutdown") && process.exit()).on("end", () => process.exit());
`;

test("an update that never gets ready is replaced by the version before it", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
  for (const method of ["log", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  const program = join(tempFolder(), "program.cjs");
  writeFileSync(program, PROGRAM);
  const { folder, feed, versions, updater, update } = await bridgeWorld((options) =>
    createFeed({ ...options, bridgeProgram: program }),
  );
  feed.placeBridge(folder, { version: "1.0.0" });

  const keys = createKeyFixture();
  const manager = new BridgeSubprocessManager({
    resolveSpawn: () => resolveSpawn({ versions, env: { KESTROVA_LOCAL_NODE: process.execPath } }),
    noteFailedStart: (version) => versions.noteFailedStart(version),
    log: keys.silent,
  });
  onTestFinished(async () => {
    updater.dispose();
    await manager.stop();
    keys.dispose();
    vi.useRealTimers();
  });
  const { restartBridgeForUpdate } = createBridgeLifecycle({
    getManager: () => manager,
    keys: keys.createKeys(),
    checkAuthStatus: async () => ({ authenticated: true, userId: null }),
    refreshAdminRole: () => {},
    triggerAfterLogin: () => {},
    log: keys.silent,
  });
  updater.init({ getManager: () => manager, requestRestart: restartBridgeForUpdate });
  await manager.start();

  const cycle = update("1.1.0", { neverReady: true });
  const isTrying = () => expect([manager.getState(), manager.getSpawnedVersion()]).toEqual(["starting", "1.1.0"]);
  await vi.waitFor(isTrying, { timeout: 15_000 });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await cycle).toMatchObject({ phase: "error", message: "update_rolled_back", activeVersion: "1.0.0" });
  expect([manager.getState(), manager.getSpawnedVersion()]).toEqual(["running", "1.0.0"]);
});

import { EventEmitter } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { createFeed } from "../../../standins/feed";
import { terminalInstaller } from "../../../standins/feed/programs";
import { tempFolder } from "../testing/bridge-world";
import { loopbackNet } from "../testing/loopback-net";
import { adaptFramework } from "./update-framework";
import { TerminalUpdater } from "./updater";

/**
 * An ES module has no `require` of its own, and the tests need one to reach the CommonJS module
 * cache.
 */
const require = createRequire(import.meta.url);

/** A long time limit, because these tests work with real files, and the computer may be busy. */
const PATIENCE_MS = 20_000;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

/** Starts the updater with the real electron-updater, on a Linux terminal that consists of a single program file. */
async function start() {
  const folder = tempFolder();
  const program = join(folder, "Kestrova.AppImage");
  // This known content shows later whether the file was replaced.
  writeFileSync(program, "old program");
  writeFileSync(join(folder, "app-update.yml"), "updaterCacheDirName: kestrova-updater\n");
  // electron-updater takes the path of the file to replace from `APPIMAGE`, and the place for its
  // downloads from `XDG_CACHE_HOME`. Both must point into the temporary folder, or the test would
  // touch the user's real cache.
  vi.stubEnv("APPIMAGE", program);
  vi.stubEnv("XDG_CACHE_HOME", join(folder, "cache"));

  const feed = createFeed({ dataDir: folder });
  vi.stubEnv("KESTROVA_LOCAL_UPDATE_KEY", feed.publicKey);
  feed.publishTerminal({ version: "2.0.0", releaseNotes: "Neu" });
  // The same function serves electron-updater, as `net.request`, and the updater's own requests,
  // so both talk to this feed.
  const send = await loopbackNet((request, response) => void feed.request(request, response));
  // A real event emitter, so that a test can imitate the end of the app by emitting "quit".
  const app = Object.assign(new EventEmitter(), {
    isPackaged: true,
    whenReady: async () => {},
    getVersion: () => "1.0.0",
    getName: () => "kestrova-terminal",
    getPath: () => folder,
    quit: vi.fn(),
  });
  // electron-updater loads the `electron` module itself, so replace this module.
  const shell = {
    app,
    net: { request: send },
    session: { fromPartition: () => ({}) },
    autoUpdater: new EventEmitter(),
  };
  // The order matters: once electron-updater has loaded the real module, this entry would come too
  // late.
  require.cache[require.resolve("electron")] = { exports: shell, loaded: true } as unknown as NodeJS.Module;

  const { AppImageUpdater } = require("electron-updater") as typeof import("electron-updater");
  const framework = new AppImageUpdater();
  framework.logger = null;
  framework.updateConfigPath = join(folder, "app-update.yml");
  const updater = new TerminalUpdater({
    production: true,
    platform: "linux",
    feeds: [`https://${feed.hosts[0]}/`],
    send,
    // Takes the place of `loadFramework`, which would wait five seconds and use the package's
    // shared updater instead of this instance.
    load: async (userAgent) => adaptFramework(framework, userAgent),
    log: { log: () => true, warn: () => true, error: () => true },
  });
  await updater.init();
  const state = async (wanted: string) => {
    // `checkNow` isn't awaited, so the state is polled until it matches or the time limit ends.
    await vi.waitFor(() => expect(updater.getStatus().state).toBe(wanted), PATIENCE_MS);
    return updater.getStatus();
  };
  // `program` is a function because the file has to be read again after the installation.
  return { app, feed, updater, state, program: () => readFileSync(program) };
}

test.runIf(process.platform === "linux")("a checked update is installed on demand", async () => {
  const { app, updater, state, program } = await start();
  updater.checkNow();
  expect(await state("ready")).toEqual({ state: "ready", version: "2.0.0", releaseNotes: "Neu" });
  updater.install();
  // `quit` is a mock, so the test process goes on and can look at the file.
  await vi.waitFor(() => expect(app.quit).toHaveBeenCalled(), PATIENCE_MS);
  expect(program()).toEqual(terminalInstaller("2.0.0", "AppImage"));
  updater.dispose();
});

test.runIf(process.platform === "linux")("a checked update is installed at the next normal quit", async () => {
  const { app, updater, state, program } = await start();
  updater.checkNow();
  await state("ready");
  // The second argument is the exit code. electron-updater installs at the quit only if it is 0.
  app.emit("quit", {}, 0);
  expect(program()).toEqual(terminalInstaller("2.0.0", "AppImage"));
  updater.dispose();
});

test.runIf(process.platform === "linux")(
  "an installer whose hash isn't in the signed manifest is never run",
  async () => {
    const { app, feed, updater, state, program } = await start();
    feed.faults.flipped = "installer";
    updater.checkNow();
    // The code comes from `confirmDownload`, which compares the downloaded file with the signed
    // manifest.
    expect(await state("error")).toMatchObject({ message: expect.stringContaining("sha512_mismatch") });
    // A quit after the failed check must leave the old program in place, which shows that
    // installing at the quit wasn't switched on.
    app.emit("quit", {}, 0);
    expect(program().toString()).toBe("old program");
    updater.dispose();
  },
);

test.runIf(process.platform === "linux")("an interrupted download is an error, and the next check works", async () => {
  const { feed, updater, state } = await start();
  feed.faults.dropAfterBytes = 1000;
  updater.checkNow();
  await state("error");
  // The same updater goes on, so this also shows that a failed download doesn't block a later one.
  feed.faults.dropAfterBytes = null;
  updater.checkNow();
  await state("ready");
  updater.dispose();
});

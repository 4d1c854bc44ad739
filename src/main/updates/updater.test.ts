/*
 * Runs `TerminalUpdater` against a simulated feed that serves signed manifests, and against a fake
 * framework whose events the test fires by hand. `start` connects the two: `init` hands its event
 * handlers to the fake, and `download` writes an installer, reports it and waits for the verdict.
 * The tests then look at the status, at the calls that the fake received and at the feed in use.
 * Time is faked, so a delay passes only when a test or `vi.waitFor` advances the clock, while
 * requests and file access stay real.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFeed } from "../../../standins/feed";
import { terminalInstaller } from "../../../standins/feed/programs";
import { tempFolder } from "../testing/bridge-world";
import { loopbackNet } from "../testing/loopback-net";
import { sha512Base64File } from "./manifest-verify";
import type { FrameworkEvents } from "./update-framework";
import { TerminalUpdater, type UpdaterOptions } from "./updater";

const log = { log: vi.fn(), warn: vi.fn(), error: vi.fn() };

beforeEach(() => {
  // `setImmediate` must be faked, too: `install` uses it to put off the installer, and the tests
  // look at the moment before it runs.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "setImmediate", "Date"] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Starts the updater with a fake electron-updater that the test controls, and a feed that offers `version`. */
async function start(version = "2.0.0", options: Partial<UpdaterOptions> = {}) {
  const folder = tempFolder();
  const feed = createFeed({ dataDir: folder });
  // In a development build, `updateKeyPem` returns this key instead of the release key, so
  // manifests signed by the simulated feed can pass.
  vi.stubEnv("KESTROVA_LOCAL_UPDATE_KEY", feed.publicKey);
  feed.publishTerminal({ version });
  const feeds = feed.hosts.map((host) => `https://${host}/`);
  // Looks up `feed.request` anew for each request, so a test can replace the handler after the
  // start.
  const send = await loopbackNet((request, response) => void feed.request(request, response));
  // Stays empty if `init` ends before it calls `listen`, for example when updates are disabled.
  let on = {} as FrameworkEvents;
  const framework = {
    verifiesCodeSignature: true,
    listen: (events: FrameworkEvents) => {
      on = events;
    },
    setFeed: vi.fn(),
    check: vi.fn(async () => {}),
    setInstallAtQuit: vi.fn(),
    quitAndInstall: vi.fn(),
  };
  const load = async () => framework;
  // `options` comes last, so that a test can replace any of these defaults.
  const updater = new TerminalUpdater({ production: true, platform: "win32", feeds, load, send, log, ...options });
  await updater.init();

  /** Reports a finished download, as electron-updater does, and waits until the updater has checked it. */
  const download = async (content = terminalInstaller(version, "exe"), downloaded = version) => {
    const downloadedFile = join(folder, "installer");
    // Each download of a test overwrites the same file, so an earlier installer is gone once the
    // next one is reported.
    writeFileSync(downloadedFile, content);
    on.downloaded({ version: downloaded, releaseNotes: "neu", downloadedFile });
    // The handler sets "verifying" before its first wait, so this can't mistake the status from
    // before the report for the result.
    await vi.waitFor(() => expect(updater.getStatus().state).not.toBe("verifying"));
    return updater.getStatus();
  };
  return { updater, framework, feed, feeds, on: () => on, download };
}

test("a download that matches the signed manifest can be installed now or at the next quit", async () => {
  const { updater, framework, download } = await start();
  expect(await download()).toEqual({ state: "ready", version: "2.0.0", releaseNotes: "neu" });
  // The report itself disarms the installation at quit, and only the passed check arms it.
  expect(framework.setInstallAtQuit.mock.calls).toEqual([[false], [true]]);
  expect(updater.install()).toEqual({ ok: true });
  expect(framework.quitAndInstall).not.toHaveBeenCalled();
  expect(updater.install()).toEqual({ ok: true, alreadyInProgress: true });
  await vi.advanceTimersByTimeAsync(1);
  expect(framework.quitAndInstall).toHaveBeenCalledOnce();
  expect(updater.isQuittingForUpdate()).toBe(true);
  // With the 1 ms from above, 120,001 ms have passed since `install`, which is just beyond the
  // window of 120,000 ms.
  vi.advanceTimersByTime(120_000);
  expect(updater.isQuittingForUpdate()).toBe(false);
});

test.each<[string, (world: Awaited<ReturnType<typeof start>>) => Promise<unknown>, string]>([
  [
    "one flipped byte in the manifest",
    ({ feed, download }) => {
      feed.faults.flipped = "terminal-manifest";
      return download();
    },
    "manifest_signature_invalid",
  ],
  [
    "one flipped byte in the installer",
    ({ download }) => {
      const content = terminalInstaller("2.0.0", "exe");
      // Flips the lowest bit of byte 99. The length stays the same, so only the content differs
      // from what was signed.
      content.writeUInt8(content.readUInt8(99) ^ 1, 99);
      return download(content);
    },
    "sha512_mismatch",
  ],
  [
    "another version",
    ({ download }) => download(undefined, "2.0.1"),
    "manifest_version_mismatch (manifest=2.0.0, update=2.0.1)",
  ],
  [
    "a feed without the manifest",
    ({ feed, download }) => {
      // Takes down every host of the feed, so the manifest can't come from another one.
      feed.faults.down.push(...feed.hosts);
      return download();
    },
    "manifest_http_503",
  ],
])("an update is rejected because of %s", async (_case, act, message) => {
  const world = await start();
  expect(await act(world)).toEqual({ state: "error", message: `Update-Verifikation fehlgeschlagen: ${message}` });
  // A call with `false` is expected here, because each reported download first disarms the
  // installation at quit.
  expect(world.framework.setInstallAtQuit).not.toHaveBeenCalledWith(true);
  expect(world.updater.install()).toEqual({ ok: false, error: "not_ready (state=error)" });
});

test.each([
  ["win32", "exe"],
  ["darwin", "zip"],
  ["linux", "AppImage"],
] as const)("on %s, only the installer that was signed for this system is accepted", async (platform, own) => {
  // Without this variable, the updater disables itself on Linux. The other systems ignore it.
  vi.stubEnv("APPIMAGE", "/terminal.AppImage");
  const { download } = await start("2.0.0", { platform });
  const failure = { state: "error", message: expect.stringContaining("sha512_mismatch") };
  // All three downloads go to the same updater, so this also shows that a rejected file doesn't
  // block a later good one, and that an accepted file doesn't help a later bad one.
  for (const ending of ["exe", "zip", "AppImage"] as const)
    expect(await download(terminalInstaller("2.0.0", ending))).toMatchObject(
      ending === own ? { state: "ready" } : failure,
    );
});

test("if there is only one manifest for all systems, this manifest is used", async () => {
  const { feed, download } = await start("2.0.0", { platform: "darwin" });
  const { request } = feed;
  // Only the manifest for macOS is missing. The general manifest covers the exe, so on this feed
  // the exe is accepted even on macOS, and the zip is not.
  feed.request = (asked, response) =>
    asked.url?.includes("-mac") ? void response.writeHead(404).end() : request(asked, response);
  expect(await download(terminalInstaller("2.0.0", "exe"))).toMatchObject({ state: "ready" });
  expect(await download(terminalInstaller("2.0.0", "zip"))).toMatchObject({ state: "error" });
});

test("a late positive result for an earlier download doesn't count for a newer one", async () => {
  const { updater, framework, feed, on, download } = await start();
  const { request } = feed;
  let answerFirst = async () => {};
  // Holds back the answer to the first request only: the handler puts the normal one back at once,
  // so the second download is answered without delay.
  feed.request = (asked, response) => {
    feed.request = request;
    answerFirst = async () => {
      void request(asked, response);
      await once(response, "close");
    };
  };
  // Uses a folder of its own, because `download` would overwrite the file. The first check must
  // really pass, so that only the changed `_gate` (1 for this file, 2 for the forged one) can stop
  // it.
  const checked = join(tempFolder(), "checked");
  writeFileSync(checked, terminalInstaller("2.0.0", "exe"));
  on().downloaded({ version: "2.0.0", downloadedFile: checked });
  // The normal handler is back once the first request has arrived. Without this wait, the request
  // for the forged file could be the one that is held back.
  await vi.waitFor(() => expect(feed.request).toBe(request));
  expect(await download(Buffer.from("forged"))).toMatchObject({ state: "error" });
  await answerFirst();
  // Wait longer than the first check takes.
  for (let time = 0; time < 10; time++) await sha512Base64File(checked);
  expect(updater.getStatus().state).toBe("error");
  expect(framework.setInstallAtQuit).not.toHaveBeenCalledWith(true);
});

test.each([
  ["win32", 1],
  ["linux", 0],
] as const)(
  "if the user starts the program during a quit, the installer on %s starts the new version %d times",
  async (platform, times) => {
    vi.stubEnv("APPIMAGE", "/terminal.AppImage");
    const { updater, framework, download } = await start("2.0.0", { platform });
    // Nothing has been checked yet, so the caller must start the program itself.
    expect(updater.restartByInstaller()).toBe(false);
    await download(terminalInstaller("2.0.0", platform === "win32" ? "exe" : "AppImage"));
    // On Windows, the second call returns true without calling the installer again.
    for (const _ of ["first", "once more"]) expect(updater.restartByInstaller()).toBe(times === 1);
    expect(framework.quitAndInstall).toHaveBeenCalledTimes(times);
  },
);

test("a checked installer isn't run when a newer download may have replaced its file", async () => {
  const { updater, framework, on, download } = await start();
  await download();
  updater.install();
  // Raises `_gate` to 2 while `_passedGate` is still 1. The installation is already scheduled, so
  // it must notice the difference when it runs.
  on().available({ version: "2.0.1" });
  expect(framework.setInstallAtQuit).toHaveBeenLastCalledWith(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(framework.quitAndInstall).not.toHaveBeenCalled();
});

test("the installation waits until the bridge has stopped, but for at most 12 s", async () => {
  const { updater, framework, download } = await start();
  // This hook never finishes, so only the time limit can let the installation go on.
  updater.setBeforeInstall(() => new Promise(() => {}));
  await download();
  updater.install();
  await vi.advanceTimersByTimeAsync(11_999);
  expect(framework.quitAndInstall).not.toHaveBeenCalled();
  expect(updater.isInstallerCalled()).toBe(false);
  await vi.advanceTimersByTimeAsync(2);
  expect(framework.quitAndInstall).toHaveBeenCalledOnce();
  expect(updater.isInstallerCalled()).toBe(true);
});

test("if the installer fails, the bridge starts again, and the feed isn't changed", async () => {
  const { updater, framework, feeds, on, download } = await start();
  const [before, undo] = [vi.fn(async () => {}), vi.fn()];
  updater.setBeforeInstall(before, undo);
  // The event resets the installation, so the error thrown afterwards finds none in progress and
  // is ignored. That is why `undo` runs only once.
  framework.quitAndInstall.mockImplementationOnce(() => {
    // electron-updater also reports this failure as an event.
    on().error(new Error("EACCES"));
    throw new Error("EACCES");
  });
  await download();
  expect(updater.installsAtQuit()).toBe(true);
  updater.install();
  await vi.advanceTimersByTimeAsync(1);
  expect(updater.isQuittingForUpdate()).toBe(false);
  expect(updater.getStatus()).toEqual({ state: "error", message: "EACCES" });
  expect(undo).toHaveBeenCalledOnce();
  // If the error were taken for a failed check, the updater would have changed to `feeds[1]`.
  expect(updater.aktiverFeed()).toBe(feeds[0]);

  // The failure left the status at "error", so `install` needs a newly checked download first.
  await download();
  expect(updater.install()).toEqual({ ok: true });
  await vi.advanceTimersByTimeAsync(1);
  expect(framework.quitAndInstall).toHaveBeenCalledTimes(2);
});

test("if a feed can't be reached, each check tries the other feed once", async () => {
  const { updater, framework, feeds, on } = await start();
  const failure = new Error("unreachable");
  // Reports each failure twice, as an event and as a rejection. The second report must not skip a
  // feed.
  framework.check.mockImplementation(async () => {
    on().error(failure);
    throw failure;
  });
  updater.checkNow();
  await vi.advanceTimersByTimeAsync(0);
  expect(updater.getStatus()).toEqual({ state: "checking", message: "Ausweich-Update-Server" });
  // The first call comes from `init`, the second from the change of feed.
  expect(framework.setFeed.mock.calls).toEqual([[feeds[0]], [feeds[1]]]);
  expect(updater.aktiverFeed()).toBe(feeds[1]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(framework.check).toHaveBeenCalledTimes(2);
  expect(updater.getStatus()).toEqual({ state: "error", message: "unreachable" });
  expect(framework.setFeed).toHaveBeenCalledTimes(2);

  // Perhaps only the computer is offline, and is soon online again.
  await vi.advanceTimersByTimeAsync(30_000 + 1000);
  // The regular first check, 15 s after the start, comes before the 30 s repetition and cancels
  // it. It tries `feeds[0]`, and 1 s later `feeds[1]`, which makes checks 3 and 4. The next
  // repetition then waits 5 minutes.
  expect(framework.check).toHaveBeenCalledTimes(4);
  expect(updater.getStatus()).toEqual({ state: "error", message: "unreachable" });
  framework.check.mockImplementation(async () => on().notAvailable());
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(updater.getStatus()).toEqual({ state: "idle" });
  expect(framework.setFeed.mock.calls.slice(2)).toEqual([[feeds[0]], [feeds[1]], [feeds[0]]]);
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  // The successful fifth check planned no repetition, and the next regular check isn't due yet.
  expect(framework.check).toHaveBeenCalledTimes(5);
});

test.each<[Partial<UpdaterOptions>, object]>([
  [{ production: false }, { state: "disabled", message: "Updates deaktiviert (Development-Modus)." }],
  [{ platform: "linux" }, { state: "disabled", message: "Auto-Update nur in AppImage (Linux)." }],
  [
    { load: async () => Promise.reject(new Error("gone")) },
    { state: "error", message: expect.stringContaining("gone") },
  ],
])("with %j there are no updates", async (options, status) => {
  // Removes the variable, so that the Linux case doesn't depend on the computer that runs the
  // test.
  vi.stubEnv("APPIMAGE", undefined);
  const { updater, framework } = await start("2.0.0", options);
  // Goes past the 15 s of the first regular check, which `init` must not have planned in these
  // cases.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(updater.checkNow()).toEqual(status);
  expect(framework.check).not.toHaveBeenCalled();
  expect(updater.install()).toEqual({ ok: false, error: "updater_not_initialized" });
});

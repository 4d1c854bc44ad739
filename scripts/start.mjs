// `npm start`: from a fresh clone to the terminal's window, in a world that runs on this machine alone.
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { rmSync } from "node:fs";
import { createRequire } from "node:module";
import { join, resolve } from "node:path";
import { takeFolder } from "../standins/electron/instance-lock.mjs";
import { findElectron, needChromium } from "./browsers.mjs";
import { build, ROOT } from "./build.mjs";
import { fetchElectron } from "./fetch-electron.mjs";
import { installPackages } from "./install-packages.mjs";
import { startShell } from "./shell.mjs";
import { copyHome, takePicture } from "./take-picture.mjs";

/** What the demo user draws and arranges outlives a run here. */
const HOME = join(ROOT, ".world");
const HAS_DISPLAY = process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Chromium refuses to start as root with its sandbox. */
const AS_ROOT = process.getuid?.() === 0 ? ["--no-sandbox"] : [];

/** @typedef {{ host: import("node:child_process").ChildProcess, ended: Promise<unknown>, quit(): unknown }} Program */

/** @param {string[]} args */
async function main(args) {
  const pictureAt = args.indexOf("--picture");
  const picture = pictureAt < 0 ? undefined : args.splice(pictureAt, 2)[1];
  if (pictureAt >= 0 && !picture) throw new Error("--picture needs the name of a file.");

  /** @type {() => Program | undefined} */
  let open = () => undefined;
  // The host finds itself running already and brings its window to the front.
  if (!picture && !takeFolder(HOME, () => open())) {
    console.log("The terminal is running; its window comes to the front.");
    return;
  }

  installPackages();
  if (HAS_DISPLAY && !picture) await fetchElectron();
  await build();
  const folder = picture ? copyHome(HOME) : HOME;
  const world = await startWorld(join(folder, "world"));
  planRelease(world);
  world.whale.propose();
  const env = { BRANTEL_USERDATA: join(folder, "terminal"), ...process.env, ...world.env };
  try {
    if (picture) {
      await takePicture(resolve(picture), env);
    } else {
      open = chooseShell(env, args);
      await untilEnded(open());
    }
  } finally {
    await world.stop();
    if (picture) rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}

/**
 * @param {string} folder
 * @returns {Promise<import("../standins/world").World>}
 */
function startWorld(folder) {
  // Exists only now that everything is built.
  const { startWorld } = createRequire(import.meta.url)("../out/standins/world.cjs");
  // On every day, as its prices are others than those of a market that rests: what is drawn would not fit on Monday.
  return startWorld({ folder, alwaysOpen: true });
}

/**
 * Something to wait for: the countdown, the figure and how gold takes it.
 * @param {import("../standins/world").World} world
 */
function planRelease({ clock, server }) {
  const figures = { expected: "101.5", previous: "100.8", actual: "104.2", figureAfterMs: 15_000 };
  server.calendar.plan({ title: "Consumer Confidence", at: clock.now() + 10 * 60_000, ...figures }, { XAUUSD: -12 });
}

/**
 * @param {NodeJS.ProcessEnv} env
 * @param {string[]} args
 * @returns {() => Program}
 */
function chooseShell(env, args) {
  const electron = HAS_DISPLAY && findElectron();
  if (electron && runsHere(electron)) return () => startElectron(electron, env, args);
  const chromium = needChromium();
  if (!HAS_DISPLAY) console.log("There is no display: the terminal runs without a window. `--picture FILE` shows it.");
  return () => {
    const { host, ended, shell } = startShell({ chromium, headless: !HAS_DISPLAY }, { env, args });
    // It may end before it can answer.
    return { host, ended, quit: () => shell.quit().catch(() => {}) };
  };
}

/**
 * On some Linux systems a library is missing, or its sandbox isn't allowed.
 * @param {string} program
 */
function runsHere(program) {
  if (process.platform !== "linux") return true;
  const { status, error, stderr } = spawnSync(program, [...AS_ROOT, "--version"], {
    encoding: "utf8",
    timeout: 10_000,
  });
  // A busy machine may be slow to say it.
  if (status === 0 || /** @type {NodeJS.ErrnoException | undefined} */ (error)?.code === "ETIMEDOUT") return true;
  console.log(
    `Electron doesn't run here, so Chromium takes its place: ${stderr?.trim().split("\n")[0] || error || status}`,
  );
  return false;
}

/**
 * @param {string} program
 * @param {NodeJS.ProcessEnv} env
 * @param {string[]} args
 * @returns {Program}
 */
function startElectron(program, env, args) {
  const switches = [
    `--host-resolver-rules=MAP *.test 127.0.0.1:${env.KESTROVA_WORLD_PORT}`,
    `--ignore-certificate-errors-spki-list=${env.KESTROVA_WORLD_SPKI}`,
    ...AS_ROOT,
    "--require",
    join(ROOT, "scripts", "electron-line.cjs"),
  ];
  const host = spawn(program, [...switches, ROOT, ...args], {
    env,
    stdio: ["ignore", "inherit", "inherit", "ipc"],
    detached: true,
  });
  return { host, ended: once(host, "exit"), quit: () => host.send("quit", () => {}) };
}

/** @param {Program | undefined} program */
async function untilEnded(program) {
  if (!program) return;
  let askedAt = 0;
  const end = () => {
    // The bridge may take some seconds to close, and whoever asks again won't wait for it. npm passes one Ctrl+C on twice.
    if (!askedAt) program.quit();
    else if (Date.now() - askedAt > 500) program.host.kill("SIGKILL");
    askedAt ||= Date.now();
  };
  process.on("SIGINT", end);
  process.on("SIGTERM", end);
  process.on("SIGHUP", end);
  await program.ended;
  process.exitCode = program.host.exitCode ?? 1;
}

main(process.argv.slice(2)).catch((error) => {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
});

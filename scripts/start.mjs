// `npm start`: opens the terminal, even in a fresh clone. All servers and accounts are simulated on this computer.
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

/** Stores the demo user's drawings and settings between runs. */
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
  // If the terminal is already running, this call makes it bring its window to the front.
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
  // Load this module only here, because it doesn't exist before the build.
  const { startWorld } = createRequire(import.meta.url)("../out/standins/world.cjs");
  // Keep all markets open at weekends, so that the user can try the terminal on any day. Do this on weekdays, too: this
  // option also changes the past prices, and the user's stored drawings must still fit them.
  return startWorld({ folder, alwaysOpen: true, late: Number(process.env.KESTROVA_WORLD_LATE ?? 0) });
}

/**
 * Plans an economic event, so that the user can watch its countdown, its figure and the reaction of the gold price.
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
    // Ignore the error, because the program may exit before it has answered.
    return { host, ended, quit: () => shell.quit().catch(() => {}) };
  };
}

/**
 * Returns false if Electron can't run here: some Linux systems lack a library or don't allow its sandbox.
 * @param {string} program
 */
function runsHere(program) {
  if (process.platform !== "linux") return true;
  const { status, error, stderr } = spawnSync(program, [...AS_ROOT, "--version"], {
    encoding: "utf8",
    timeout: 10_000,
  });
  // A timeout doesn't mean that Electron fails, because a busy computer can be slow.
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
    // The bridge may need some seconds to close, so a second Ctrl+C kills the program. Ignore a second signal within
    // 500 ms, because npm passes one Ctrl+C on twice.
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

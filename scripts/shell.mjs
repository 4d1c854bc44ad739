// Starts the main process on Chromium with the simulated Electron. Returns functions that control the simulated
// Electron.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { fileURLToPath } from "node:url";

const ROOT = fileURLToPath(new URL("..", import.meta.url));

/** @typedef {import("../standins/electron/control").Control} Control */
/** @typedef {{ [K in keyof Control]: (...args: Parameters<Control[K]>) => Promise<Awaited<ReturnType<Control[K]>>> }} Shell */

/** The page's stored data of a user who has already seen the tour. */
export const KNOWS_TERMINAL = { "brantel-terminal-settings-v1": { state: { hasSeenTour: true }, version: 0 } };

/**
 * @param {import("../standins/electron/settings").ShellSettings} settings
 * @param {{ env?: NodeJS.ProcessEnv, args?: string[], output?: "inherit" | "pipe", program?: string }} [options]
 */
export function startShell(settings, { env = {}, args = [], output = "inherit", program = "out/main/index.cjs" } = {}) {
  const host = spawn(process.execPath, ["-r", "./out/standins/electron.cjs", program, ...args], {
    cwd: ROOT,
    stdio: ["ignore", output, output, "ipc"],
    // Tools that load the page's modules set their own NODE_ENV, which the main process must not inherit.
    env: { ...process.env, NODE_ENV: "production", ...env, KESTROVA_SHELL: JSON.stringify(settings) },
    // Use a separate process group, so that Ctrl+C reaches only the start script. The script then ends the main process
    // in order.
    detached: true,
  });
  const ended = once(host, "exit");
  /** @type {Map<number, { resolve(answer: unknown): void, reject(error: Error): void }>} */
  const waiting = new Map();
  let lastId = 0;
  host.on("message", (/** @type {{ id: number, answer?: unknown, error?: string }} */ { id, answer, error }) => {
    if (error) waiting.get(id)?.reject(new Error(error));
    else waiting.get(id)?.resolve(answer);
    waiting.delete(id);
  });
  host.once("exit", () => {
    for (const { reject } of waiting.values()) reject(new Error("The host has ended"));
  });
  /** @param {string} name */
  const ask =
    (name) =>
    (/** @type {unknown[]} */ ...args) =>
      new Promise((resolve, reject) => {
        waiting.set(++lastId, { resolve, reject });
        host.send({ id: lastId, name, args }, (error) => error && reject(error));
      });
  /** @type {Shell} */
  const shell = new Proxy(/** @type {any} */ ({}), { get: (_, name) => ask(String(name)) });
  return { host, shell, ended };
}

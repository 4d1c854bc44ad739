import { spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { LoginItemSettings, App as RealApp, RelaunchOptions, Settings } from "electron";
import { chromium } from "./chromium";
import { takeFolder } from "./instance-lock.mjs";
import { SETTINGS } from "./settings";

/** The project's root folder. This file is bundled into `out/standins`, two levels below it. */
const ROOT = join(import.meta.dirname, "..", "..");
const { productName, version } = JSON.parse(readFileSync(join(ROOT, "package.json"), "utf8"));

/** The part of a window that `quit` needs. */
interface Closable {
  close(): void;
}

export class App extends EventEmitter implements Pick<RealApp, "isPackaged" | "getVersion" | "getPath" | "setPath"> {
  readonly isPackaged = false;
  readonly name = productName;
  readonly commandLine = {
    appendSwitch: (name: string, value?: string) =>
      void chromium.switches.push(value === undefined ? `--${name}` : `--${name}=${value}`),
  };
  readonly windows = new Set<Closable>();
  private readonly paths: Record<string, string>;
  private loginItem: Settings = {};
  private isReadyNow = false;
  private isQuitting = false;
  /** Keeps the process running while no window is open. */
  private readonly alive = setInterval(() => {}, 2 ** 30);

  constructor() {
    super();
    const appData = process.env.XDG_CONFIG_HOME ?? join(homedir(), ".config");
    this.paths = {
      home: homedir(),
      temp: tmpdir(),
      appData,
      userData: join(appData, productName),
      exe: process.execPath,
    };
    // Wait until the program's own modules have run, because they add the listeners for this event.
    setImmediate(() => {
      if (!this.listenerCount("ready")) return;
      this.isReadyNow = true;
      this.emit("ready", {}, {});
    });
    let asked = false;
    const end = () => {
      // A second signal means that the user doesn't want to wait for an orderly end.
      if (asked) process.exit(130);
      asked = true;
      this.quit();
    };
    process.on("SIGINT", end);
    process.on("SIGTERM", end);
  }

  getVersion = (): string => version;
  getName = (): string => productName;
  getAppPath = (): string => ROOT;
  async whenReady(): Promise<void> {
    if (!this.isReadyNow) await once(this, "ready");
  }

  getPath(name: string): string {
    const path = this.paths[name];
    if (!path) throw new Error(`Failed to get '${name}' path`);
    return path;
  }

  setPath(name: string, path: string): void {
    this.paths[name] = path;
  }

  requestSingleInstanceLock(): boolean {
    const folder = this.getPath("userData");
    const isOurs = takeFolder(folder, () => this.emit("second-instance", {}, [], "", null));
    if (isOurs) chromium.start(folder);
    return isOurs;
  }

  /** Emits "before-quit", closes the windows and emits "will-quit". Each step can cancel the quit. */
  quit(): void {
    if (!emitCancellable(this, "before-quit")) return;
    this.isQuitting = true;
    for (const window of [...this.windows]) window.close();
    this.isQuitting = false;
    if (this.windows.size === 0 && emitCancellable(this, "will-quit")) this.exit();
  }

  forget(window: Closable): void {
    this.windows.delete(window);
    if (this.windows.size > 0 || this.isQuitting) return;
    if (!this.emit("window-all-closed")) this.quit();
  }

  /**
   * Starts the program again after its exit. The data folder is unlocked before that, because the lock's "exit"
   * listener was registered first.
   */
  relaunch({ args = process.argv.slice(1), execPath = process.execPath }: RelaunchOptions = {}): void {
    process.once("exit", () => {
      const env = { ...process.env, KESTROVA_SHELL: JSON.stringify(SETTINGS) };
      spawn(execPath, [...process.execArgv, ...args], { detached: true, stdio: "ignore", env }).unref();
    });
  }

  exit(code = 0): void {
    this.emit("quit", {}, code);
    clearInterval(this.alive);
    void chromium.stop().finally(() => process.exit(code));
  }

  setAppUserModelId(): void {}

  getLoginItemSettings() {
    return { openAtLogin: false, ...this.loginItem } as LoginItemSettings;
  }

  setLoginItemSettings(settings: Settings): void {
    this.loginItem = settings;
  }
}

/** Emits an event that listeners can cancel. Returns false if one of them did. All listeners are called in any case. */
export function emitCancellable(emitter: EventEmitter, name: string, details: object = {}): boolean {
  let allowed = true;
  const preventDefault = () => {
    allowed = false;
  };
  emitter.emit(name, { ...details, preventDefault });
  return allowed;
}

export const app = new App();

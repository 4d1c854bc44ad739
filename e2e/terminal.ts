import { randomBytes } from "node:crypto";
import { createWriteStream, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { KNOWS_TERMINAL, type Shell, startShell } from "../scripts/shell.mjs";
import { startWorld, type World, type WorldOptions } from "../standins/world";

export interface LaunchOptions extends Omit<WorldOptions, "folder" | "startTime"> {
  /** The time in which world, host and page live; the real one when absent. */
  now?: number;
  /** What the trader did before the program starts. */
  past?(world: World): void;
  /** Gives the host a working secure storage, with a key of this test's own. */
  secureStorage?: boolean;
  /** Draws the menu bar. The terminal's own page is then the frame below it. */
  decorated?: boolean;
  /** The page's local storage at its first start; by default that of somebody who has seen the tour. */
  storage?: Record<string, unknown>;
  /** The bridge of this version lies in the data folder, as an update left it, in place of the world's own program. */
  bridgeVersion?: string;
  /** More settings for the host process. */
  env?: NodeJS.ProcessEnv;
  args?: string[];
  /** Another host program than the terminal's. */
  program?: string;
}

/** A Wednesday between two bars: prices, and with them what fits on a chart, are those of every other run. */
export const NOON = Date.UTC(2026, 8, 16, 12, 2);

/** Nobody notices that his computer is minutes off. Whatever holds another's time against its clock turns red here. */
const AHEAD_MS = 600_000;

/** One running program with all that surrounds it. */
export class Terminal {
  /** What the system shows or does outside the page: windows, menu, tray, boxes. */
  shell!: Shell;
  /** The main window's page. After `restart` it is a new one. */
  page!: Page;
  readonly dataFolder: string;
  readonly hostLog: string;
  private browser: Browser | undefined;
  private program: ReturnType<typeof startShell> | undefined;
  private readonly console: string[] = [];
  private readonly secureKey: string | undefined;

  /** Nothing runs yet but the world. */
  static async prepare(options: LaunchOptions = {}): Promise<Terminal> {
    const { now, past, secureStorage, decorated, storage, bridgeVersion, env, args, program, ...world } = options;
    const folder = mkdtempSync(join(tmpdir(), "kestrova-e2e-"));
    const clock = now === undefined ? {} : { startTime: now, computerAheadMs: AHEAD_MS };
    const wanted = { seed: 1, alwaysOpen: true, folder: join(folder, "world"), ...clock, ...world };
    const terminal = new Terminal(folder, await startWorld(wanted), options);
    past?.(terminal.world);
    if (bridgeVersion) terminal.world.feed.placeBridge(terminal.dataFolder, { version: bridgeVersion });
    return terminal;
  }

  private constructor(
    private readonly folder: string,
    readonly world: World,
    private readonly options: LaunchOptions,
  ) {
    this.dataFolder = join(folder, "terminal");
    this.hostLog = join(this.dataFolder, "logs", "main.log");
    this.secureKey = options.secureStorage ? randomBytes(32).toString("base64") : undefined;
  }

  /** With a storage of its own where the data folder was emptied. */
  async start(storage?: Record<string, unknown>): Promise<void> {
    this.open(storage);
    await this.attach();
  }

  /** Starts the program and leaves its page alone: a test tool in it costs time of its own. */
  open(storage = this.options.storage ?? KNOWS_TERMINAL): void {
    const { now, decorated, bridgeVersion, env, args, program } = this.options;
    const settings = {
      chromium: needChromium(),
      headless: true,
      decorated,
      debugPort: true,
      secureKey: this.secureKey,
      storage,
      clockOffset: now === undefined ? undefined : this.world.computerNow() - Date.now(),
    };
    const hostEnv = {
      ...this.world.env,
      BRANTEL_USERDATA: this.dataFolder,
      // It would override every version in the data folder.
      ...(bridgeVersion && { BRANTEL_BRIDGE_PATH: undefined }),
      ...env,
    };
    this.program = startShell(settings, { env: hostEnv, args, program, output: "pipe" });
    const output = createWriteStream(join(this.folder, "host-output.txt"), { flags: "a" });
    this.program.host.stdout?.pipe(output, { end: false });
    this.program.host.stderr?.pipe(output, { end: false });
    this.shell = this.program.shell;
  }

  /** Takes hold of the main window's page; anew after its process died. */
  async attach(): Promise<void> {
    await this.browser?.close();
    this.browser = await chromium.connectOverCDP(await this.shell.debugAddress());
    const page = this.browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error("The program shows no window");
    this.page = page;
    // As all limits of tests it says only that one hangs.
    page.setDefaultTimeout(120_000);
    page.on("console", (message) => this.console.push(`${message.type()}: ${message.text()}`));
    page.on("pageerror", (error) => this.console.push(`uncaught: ${error.stack ?? error.message}`));
  }

  get pid(): number {
    return this.program?.host.pid ?? 0;
  }

  /** Either the workspace or the sign-in stands there. */
  async usable(): Promise<void> {
    await this.page.locator("main").waitFor();
  }

  /** As a crash, or the system when memory is short. */
  async killPage(): Promise<void> {
    await this.killBrowsers("renderer");
  }

  /** As a power cut: neither page nor host writes anything more. */
  async kill(): Promise<void> {
    const { program } = this;
    this.program = undefined;
    await this.killBrowsers("browser");
    program?.host.kill("SIGKILL");
    await program?.ended;
  }

  /** The next page finds it, whatever this one stores at its end; null removes the key. */
  async leaveInStorage(key: string, text: string | null): Promise<void> {
    await this.page.evaluate(
      (entry) => addEventListener("pagehide", () => void window.terminal?.storage.keep([entry])),
      [key, text] as [string, string | null],
    );
  }

  /** After that. Who takes hold of a page while it is dead sees no more of it, so he does it until one answers. */
  async revived(): Promise<void> {
    while (true)
      try {
        await this.attach();
        return await this.page.locator("main").waitFor({ timeout: 5_000 });
      } catch {
        await new Promise((resolve) => setTimeout(resolve, 200));
      }
  }

  private async killBrowsers(kind: "browser" | "renderer"): Promise<void> {
    for (const id of await this.browserProcesses(kind)) process.kill(id, "SIGKILL");
  }

  private async browserProcesses(kind: string): Promise<number[]> {
    const session = await this.browser?.newBrowserCDPSession();
    const { processInfo = [] } = (await session?.send("SystemInfo.getProcessInfo")) ?? {};
    return processInfo.filter(({ type }) => type === kind).map(({ id }) => id);
  }

  /** Ends the program as its user does and starts it again with the same data. */
  async restart(): Promise<void> {
    await this.quit();
    await this.start();
  }

  /** A second start of the program while this one runs; resolves when it has ended. */
  async startAgain(): Promise<void> {
    const env = { ...this.world.env, BRANTEL_USERDATA: this.dataFolder };
    await startShell({ chromium: "none" }, { env }).ended;
  }

  /** Resolves when the program has ended, by whatever cause. */
  async ended(): Promise<void> {
    await this.program?.ended;
  }

  async quit(): Promise<void> {
    const { program } = this;
    if (!program) return;
    this.program = undefined;
    await program.shell.quit().catch(() => {});
    const limit = setTimeout(() => program.host.kill("SIGKILL"), 12_000);
    await program.ended;
    clearTimeout(limit);
    await this.browser?.close().catch(() => {});
  }

  async close(): Promise<void> {
    await this.quit();
    await this.world.stop();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 });
  }

  /** Moves the time of world, host and page at once. */
  async setClock(ms: number): Promise<void> {
    this.world.clock.set(ms);
    const offset = this.world.computerNow() - Date.now();
    await this.shell.setClockOffset(offset);
    await this.page.evaluate((value) => Object.assign(globalThis, { __clockOffset: value }), offset);
  }

  /** The same, and what the host planned for the time between happens at once. Only with `now` among the options. */
  async passTime(ms: number): Promise<void> {
    await this.setClock(this.world.clock.now() + ms);
    await this.shell.runDueTimers();
  }

  /** Picture, page console and host log of what went wrong. */
  async keepTraces(folder: string): Promise<void> {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "console.txt"), this.console.join("\n"));
    for (const [name, file] of [
      ["host.log", this.hostLog],
      ["host-output.txt", join(this.folder, "host-output.txt")],
    ] as const) {
      if (existsSync(file)) writeFileSync(join(folder, name), readFileSync(file));
    }
    await this.page?.screenshot({ path: join(folder, "window.png"), timeout: 5_000 }).catch(() => {});
  }
}

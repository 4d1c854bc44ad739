import { randomBytes } from "node:crypto";
import { createWriteStream, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { KNOWS_TERMINAL, type Shell, startShell } from "../scripts/shell.mjs";
import { startWorld, type World, type WorldOptions } from "../standins/world";
import { fillWorld, yearBefore } from "./full-world";

export interface LaunchOptions extends Omit<WorldOptions, "folder" | "startTime"> {
  /** The time at the start for the world, the main process and the page, in ms. Default: the real time. */
  now?: number;
  /**
   * True for a user who has traded all day for a year. The other options take precedence over this user's data. Default:
   * true if the environment variable `KESTROVA_WORLD_FULL` is set.
   */
  full?: boolean;
  /** Changes the world before the program starts, for example to add earlier trades of the user. */
  past?(world: World): void;
  /** True if the main process can encrypt its stored secrets. The test gets its own key. */
  secureStorage?: boolean;
  /** True if the window has a menu bar. The terminal's page is then in a frame below the menu bar. */
  decorated?: boolean;
  /** The page's localStorage at the first start. Default: that of a user who has seen the tour. */
  storage?: Record<string, unknown>;
  /** Puts a bridge program of this version into the data folder, as an update does, and uses it for the test. */
  bridgeVersion?: string;
  /** Additional environment variables for the main process. */
  env?: NodeJS.ProcessEnv;
  /** The path of the main process's program. Default: the terminal. */
  program?: string;
}

/** A fixed time on a Wednesday, between two bars. Every run has the same prices, so the same texts fit on a chart. */
export const NOON = Date.UTC(2026, 8, 16, 12, 2);

/** How far the computer's clock is ahead of the server's, so that tests fail if code compares the two clocks. */
const AHEAD_MS = 600_000;

/** One running program with its own simulated world. */
export class Terminal {
  /** Controls what the system shows outside the page: windows, menu, tray and message boxes. */
  shell!: Shell;
  /** The main window's page. It is a new object after each start and each call of `attach`. */
  page!: Page;
  readonly dataFolder: string;
  readonly hostLog: string;
  private browser: Browser | undefined;
  private program: ReturnType<typeof startShell> | undefined;
  private readonly console: string[] = [];
  private readonly secureKey: string | undefined;

  /** Starts the simulated world, but not yet the program. */
  static async prepare(options: LaunchOptions = {}): Promise<Terminal> {
    const { now, past, full, secureStorage, decorated, bridgeVersion, env, program, ...world } = options;
    const isFull = full ?? Boolean(process.env.KESTROVA_WORLD_FULL);
    const year = isFull ? yearBefore(now ?? Date.now(), world.alwaysOpen ?? true) : undefined;
    const storage = { ...year?.storage, ...(world.storage ?? KNOWS_TERMINAL) };
    const folder = mkdtempSync(join(tmpdir(), "kestrova-e2e-"));
    const clock = now === undefined ? {} : { startTime: now, computerAheadMs: AHEAD_MS };
    const late = options.late || Number(process.env.KESTROVA_WORLD_LATE ?? 0);
    const wanted = { seed: 1, alwaysOpen: true, folder: join(folder, "world"), ...clock, ...world, late };
    const terminal = new Terminal(folder, await startWorld(wanted), { ...options, storage });
    if (year) fillWorld(terminal.world, year.trades, storage);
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

  /** Starts the program and connects to its page. If the data folder was deleted, `storage` is the new localStorage. */
  async start(storage?: Record<string, unknown>): Promise<void> {
    this.open(storage);
    await this.attach();
  }

  /** Starts the program, but doesn't connect to its page, because a connected test tool makes the page slower. */
  open(storage = this.options.storage): void {
    const { now, decorated, bridgeVersion, env, program } = this.options;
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
      // Remove this variable, because it would take precedence over the version in the data folder.
      ...(bridgeVersion && { BRANTEL_BRIDGE_PATH: undefined }),
      ...env,
    };
    this.program = startShell(settings, { env: hostEnv, program, output: "pipe" });
    const output = createWriteStream(join(this.folder, "host-output.txt"), { flags: "a" });
    this.program.host.stdout?.pipe(output, { end: false });
    this.program.host.stderr?.pipe(output, { end: false });
    this.shell = this.program.shell;
  }

  /** Connects to the main window's page. Call this method again after the page's process has died. */
  async attach(): Promise<void> {
    await this.browser?.close();
    this.browser = await chromium.connectOverCDP(await this.shell.debugAddress());
    const page = this.browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error("The program shows no window");
    this.page = page;
    // Like all time limits in tests, this limit should only end a test that hangs.
    page.setDefaultTimeout(120_000);
    page.on("console", (message) => this.console.push(`${message.type()}: ${message.text()}`));
    page.on("pageerror", (error) => this.console.push(`uncaught: ${error.stack ?? error.message}`));
  }

  get pid(): number {
    return this.program?.host.pid ?? 0;
  }

  /** Waits until the page shows the workspace or the sign-in. */
  async usable(): Promise<void> {
    await this.page.locator("main").waitFor();
  }

  /** Kills the page's process, as a crash or a lack of memory does. */
  async killPage(): Promise<void> {
    await this.killBrowsers("renderer");
  }

  /** Kills the whole program, as a power cut does. Neither the page nor the main process can store anything more. */
  async kill(): Promise<void> {
    const { program } = this;
    this.program = undefined;
    await this.killBrowsers("browser");
    program?.host.kill("SIGKILL");
    await program?.ended;
  }

  /** Stores an entry when the page ends, after the page's own last changes. Null removes the entry. */
  async leaveInStorage(key: string, text: string | null): Promise<void> {
    await this.page.evaluate(
      (entry) => addEventListener("pagehide", () => void window.terminal?.storage.keep([entry])),
      [key, text] as [string, string | null],
    );
  }

  /** Waits for the page after `killPage`. Connects repeatedly, because a connection to a dead page stays useless. */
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

  /** Quits the program as the user does, and starts it again with the same data. */
  async restart(): Promise<void> {
    await this.quit();
    await this.start();
  }

  /** Starts the program a second time while it is running. Resolves when the second process has ended. */
  async startAgain(): Promise<void> {
    const env = { ...this.world.env, BRANTEL_USERDATA: this.dataFolder };
    await startShell({ chromium: "none" }, { env }).ended;
  }

  /** Resolves when the program has ended, for any reason. */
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

  /** Sets the clocks of the world, the main process and the page. */
  async setClock(ms: number): Promise<void> {
    this.world.clock.set(ms);
    const offset = this.world.computerNow() - Date.now();
    await this.shell.setClockOffset(offset);
    await this.page.evaluate((value) => Object.assign(globalThis, { __clockOffset: value }), offset);
  }

  /** Moves all clocks forward, and runs the main process's timers that are due by then. Needs the option `now`. */
  async passTime(ms: number): Promise<void> {
    await this.setClock(this.world.clock.now() + ms);
    await this.shell.runDueTimers();
  }

  /** Stores a screenshot, the page's console and the main process's log, so that a failed test can be understood. */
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

import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { CdpPipe, type Session } from "./cdp";
import { schemeRules } from "./protocol";
import { SETTINGS, WORLD } from "./settings";

export interface BrowserPage {
  readonly targetId: string;
  readonly session: Session;
}

/** A dark, empty page. It has the same colour as the window before its page is painted. */
export const BLANK = "data:text/html,<title>Kestrova Terminal</title><body style=background:%230b0e14>";

/** The browser's settings: don't offer to translate pages or to save passwords, and ask where to save downloads. */
const PREFERENCES = {
  download: { prompt_for_download: true },
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
};

const FLAGS = [
  `--app=${BLANK}`,
  "--remote-debugging-pipe",
  // Keep timers running while the window is covered, because prices and alerts must continue.
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  // Allow pages to connect to the stand-ins on this computer without asking the user.
  "--disable-features=LocalNetworkAccessChecks,MediaRouter,OptimizationHints,SpareRendererForSitePerProcess",
  // Run the network service inside the browser's process, which saves starting another process.
  "--enable-features=NetworkServiceInProcess2",
  // Keep the browser's own features away from the network, the system's key store and the screen.
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-extensions",
  "--disable-quic",
  "--disable-sync",
  "--hide-crash-restore-bubble",
  "--no-default-browser-check",
  "--no-first-run",
  "--password-store=basic",
  "--use-mock-keychain",
  "--test-type",
];

/**
 * The browser that shows all windows. It starts when it is needed. Unless it runs headless, it exits when its last
 * window closes, while the main process continues to run.
 * Events: "start" (Session) before the first page is available, "gone" (targetId) after the user has closed a page.
 */
class Chromium extends EventEmitter {
  /** The browser's command-line switches that the terminal has added through `app.commandLine`. */
  readonly switches: string[] = [];
  private running: Promise<{ process: ChildProcess; session: Session }> | undefined;
  private profile = "";
  /** The open pages by target id, and the functions that wait for a page that isn't attached yet. */
  private readonly attached = new Map<string, BrowserPage>();
  private readonly expected = new Map<string, (page: BrowserPage) => void>();
  private first: string | undefined;

  /**
   * Starts the browser. Call as soon as the data folder is known, so that the browser starts while the main process
   * loads.
   */
  start(dataFolder: string): void {
    this.profile = join(dataFolder, "chromium");
    this.session().catch((error) => {
      console.error("[shell] the browser does not start:", error.message);
      process.exit(1);
    });
  }

  get storagePath(): string {
    return join(this.profile, "Default");
  }

  get isRunning(): boolean {
    return this.running !== undefined;
  }

  async session(): Promise<Session> {
    this.running ??= this.launch();
    return (await this.running).session;
  }

  async openPage(): Promise<BrowserPage> {
    const session = await this.session();
    const targetId =
      this.first ?? (await session.send("Target.createTarget", { url: BLANK, newWindow: true })).targetId;
    this.first = undefined;
    const page = this.attached.get(targetId);
    return page ?? new Promise((resolve) => this.expected.set(targetId, resolve));
  }

  async closePage({ targetId }: BrowserPage): Promise<void> {
    this.attached.delete(targetId);
    if (this.isRunning) await (await this.session()).send("Target.closeTarget", { targetId }).catch(() => {});
  }

  /** Returns the address for debugging. Chromium writes its port to a file. */
  debugAddress(): string {
    const [port, path] = readFileSync(join(this.profile, "DevToolsActivePort"), "utf8").split("\n");
    return `ws://127.0.0.1:${port}${path}`;
  }

  /** Closes the browser, so that it can write its storage. Kills a browser that doesn't exit within 3 s. */
  async stop(): Promise<void> {
    if (!this.running) return;
    const { process, session } = await this.running;
    const ended = process.exitCode === null ? once(process, "exit") : undefined;
    const limit = setTimeout(() => process.kill("SIGKILL"), 3_000);
    session.send("Browser.close").catch(() => {});
    await ended;
    clearTimeout(limit);
  }

  /** Kills the browser and all its processes at once. */
  async kill(): Promise<void> {
    const browser = await this.running;
    if (browser?.process.pid) process.kill(-browser.process.pid, "SIGKILL");
  }

  private async launch() {
    const rules = await schemeRules();
    const preferences = join(this.storagePath, "Preferences");
    if (!existsSync(preferences)) {
      mkdirSync(dirname(preferences), { recursive: true });
      writeFileSync(preferences, JSON.stringify(PREFERENCES));
    }
    const process = spawn(SETTINGS.chromium, [...FLAGS, ...this.switches, ...this.ownFlags(rules)], {
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      // Start the browser in its own process group. Otherwise Ctrl+C would also reach the browser, and the main process
      // couldn't close it in order.
      detached: true,
    });
    process.once("exit", () => this.ended());
    await once(process, "spawn");
    const pipe = new CdpPipe(process.stdio[3] as Writable, process.stdio[4] as Readable);
    const session = pipe.browser;
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const page = { targetId: targetInfo.targetId, session: pipe.session(sessionId) };
      // The main process has already been asked about this new window and has handled it itself, so close the browser's
      // window.
      if (targetInfo.openerId) this.refuse(page, session, targetInfo.canAccessOpener);
      else this.admit(page);
    });
    session.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
      pipe.forget(sessionId);
      if (targetId && this.attached.delete(targetId)) this.emit("gone", targetId);
    });
    await session.send("Browser.getVersion");
    this.emit("start", session);
    const { targetInfos } = await session.send("Target.getTargets");
    this.first = targetInfos.find(({ type }) => type === "page")?.targetId;
    await session.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page" }],
    });
    return { process, session };
  }

  private ownFlags(rules: string[]): string[] {
    if (WORLD) rules.push(`MAP *.test 127.0.0.1:${WORLD.port}`);
    return [
      `--user-data-dir=${this.profile}`,
      ...(SETTINGS.headless ? ["--headless", "--disable-gpu"] : []),
      ...(SETTINGS.debugPort ? ["--remote-debugging-port=0"] : []),
      // As root, Chromium doesn't start with its sandbox. Other users keep the sandbox.
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      `--host-resolver-rules=${rules.join(",")}`,
      ...(WORLD ? [`--ignore-certificate-errors-spki-list=${WORLD.spkiHash}`] : []),
    ];
  }

  private admit(page: BrowserPage): void {
    this.attached.set(page.targetId, page);
    void page.session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
    this.expected.get(page.targetId)?.(page);
    this.expected.delete(page.targetId);
  }

  private refuse({ targetId, session }: BrowserPage, browser: Session, sharesProcess: boolean): void {
    void browser.send("Target.closeTarget", { targetId }).catch(() => {});
    // Let the paused window continue until it is closed. Otherwise, it would block the page that opened it.
    if (sharesProcess) void session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
  }

  private ended(): void {
    this.running = undefined;
    this.first = undefined;
    const lost = [...this.attached.keys()];
    this.attached.clear();
    for (const targetId of lost) this.emit("gone", targetId);
  }
}

export const chromium = new Chromium();

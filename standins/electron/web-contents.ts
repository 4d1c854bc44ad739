import { EventEmitter, once } from "node:events";
import { readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import type { WebContents as RealWebContents, Rectangle, WebPreferences } from "electron";
import { BLANK, type BrowserPage, chromium } from "./chromium";
import { shiftClock } from "./clock-shift";
import { guardPage } from "./guards";
import { receiveFromPage } from "./ipc";
import { accelerators, Menu, menuEvents } from "./menu";
import { menuBar } from "./menu-bar";
import { messageBox, type ShownBox } from "./message-box";
import { NativeImage } from "./native-image";
import { Outbox } from "./outbox";
import { pageShell } from "./page-shell";
import { FRAME_PATH, inBrowser, inProgram } from "./protocol";
import { SETTINGS } from "./settings";
import { WindowFrame } from "./window-frame";

type WindowOpenHandler = Parameters<RealWebContents["setWindowOpenHandler"]>[0];

const HANGS_AFTER_MS = 1_000;
const EDITS = new Set<string | undefined>(["undo", "redo", "cut", "copy", "paste", "selectAll"]);
let clicked: WebContents | undefined;
menuEvents.on("role", (role) => EDITS.has(role) && clicked?.edit(role));

/** The content of one window: a page of the browser, opened anew when the user closed it and the window lives on. */
export class WebContents
  extends EventEmitter
  implements Pick<RealWebContents, "send" | "loadURL" | "loadFile" | "getURL" | "closeDevTools">
{
  /** The only frame that is ever answered, so a request's sender is either this object or nobody. */
  readonly mainFrame = { parent: null, url: "" };
  /** Absent until the browser has one, and again when the user closed it. */
  page: BrowserPage | undefined;
  menu = Menu.getApplicationMenu();
  private opening: Promise<BrowserPage> | undefined;
  private address = "";
  private crashed = false;
  private isLoading = false;
  private isPressed = false;
  private openHandler: WindowOpenHandler = () => ({ action: "deny" });
  readonly frame = new WindowFrame(() => this.page);
  private readonly outbox = new Outbox(() => this.page?.session, this.frame);

  constructor(private readonly preferences: WebPreferences) {
    super();
    this.on("context-menu", () => {
      clicked = this;
    });
  }

  /** The page, once it can be given something to show. */
  open(): Promise<BrowserPage> {
    this.opening ??= this.prepare();
    return this.opening;
  }

  /** The user closed it under the window. */
  lose(): void {
    this.page = undefined;
    this.opening = undefined;
    this.isLoading = false;
  }

  async close(): Promise<void> {
    const page = await this.opening?.catch(() => undefined);
    this.lose();
    if (page) await chromium.closePage(page);
  }

  /** Resolves when the page has loaded. */
  async loadURL(address: string): Promise<void> {
    this.address = address;
    await this.open();
    const loaded = once(this, "did-finish-load");
    const errorText = await this.navigate(address);
    if (errorText) throw new Error(`${errorText} loading '${address}'`);
    await loaded;
  }

  async navigate(address: string): Promise<string | undefined> {
    const url = this.frame.addressFor(address, this.menu);
    const answer = await this.page?.session.send("Page.navigate", { url });
    return answer?.errorText;
  }

  loadFile(path: string): Promise<void> {
    return this.loadURL(pathToFileURL(path).href);
  }

  /** Shows again what the window showed when its page was lost. */
  async reopen(): Promise<void> {
    if (!this.opening && this.address) await this.loadURL(this.address).catch(() => {});
  }

  getURL(): string {
    return this.mainFrame.url;
  }

  send(channel: string, ...args: unknown[]): void {
    // Throws for what can't cross, as the real shell does.
    this.outbox.post({ kind: "push", channel, args: structuredClone(args) });
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.openHandler = handler;
  }

  async capturePage(rect?: Rectangle): Promise<NativeImage> {
    await this.open();
    return this.captureWindow(await this.frame.placeOf(rect));
  }

  /** With all that it shows beside the page. */
  async captureWindow(part?: Rectangle): Promise<NativeImage> {
    const { session } = await this.open();
    // For a part alone the browser would lay the page out anew, before the user's eyes.
    const { data } = await session.send("Page.captureScreenshot", { format: "png" });
    const whole = new NativeImage(Buffer.from(data, "base64"));
    if (!part) return whole;
    const pixels = Number(await this.frame.run("devicePixelRatio"));
    const [x, y, width, height] = [part.x, part.y, part.width, part.height].map((each) => Math.round(each * pixels));
    return whole.crop({ x, y, width, height } as Rectangle);
  }

  isCrashed = (): boolean => this.crashed;

  /** Waits for a page that still loads. */
  async executeJavaScript(code: string): Promise<unknown> {
    if (!this.mainFrame.url || this.isLoading) await once(this, "did-stop-loading");
    return this.evaluate(code);
  }

  async evaluate(code: string): Promise<unknown> {
    // Nobody is there to answer, and the real shell waits for good.
    if (this.crashed) return new Promise(() => {});
    // Opening one anew would start the browser again.
    if (!this.opening) throw new Error("The user closed the page");
    const { session } = await this.opening;
    const wanted = {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
      ...this.frame.context,
    };
    const { result, exceptionDetails } = await session.send("Runtime.evaluate", wanted);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** There are none to close: the browser's own tools belong to whoever develops here. */
  closeDevTools(): void {}

  /** As the menu's own items do: the browser's command of this name, where the cursor is. */
  edit(command: string): void {
    this.page?.session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] }).catch(() => {});
  }

  forcefullyCrashRenderer(): void {
    this.page?.session.send("Page.crash").catch(() => {});
  }

  /** A press that the page doesn't take in time makes the shell call it hanging. */
  async press(): Promise<void> {
    if (this.isPressed) return;
    this.isPressed = true;
    const limit = setTimeout(() => this.emit("unresponsive"), HANGS_AFTER_MS);
    await Promise.race([this.evaluate("0"), once(this, "render-process-gone")]).catch(() => {});
    clearTimeout(limit);
    this.isPressed = false;
    this.emit("responsive");
  }

  /** Its window's; the accelerators come from the page. */
  setMenu(menu: Menu | null): void {
    this.menu = menu;
    this.outbox.post({ kind: "accelerators", keys: accelerators(menu) });
    this.drawMenu();
  }

  drawMenu(): void {
    this.frame.draw(this.menu);
  }

  /** An item of a menu that was replaced since is nobody's any more. */
  clickMenu(commandId: number): void {
    clicked = this;
    this.menu
      ?.flat()
      .find((item) => item.commandId === commandId)
      ?.click();
  }

  async showBox({ title, message, detail, buttons, defaultId }: ShownBox): Promise<number | undefined> {
    const box: ShownBox = { title, message, detail, buttons, defaultId };
    return (await this.frame.run(`(${messageBox})(${JSON.stringify(box)})`)) as number | undefined;
  }

  private async prepare(): Promise<BrowserPage> {
    const page = await chromium.openPage();
    const { session } = page;
    const token = crypto.randomUUID();
    session.on("Runtime.bindingCalled", ({ payload }) => {
      if (!payload.startsWith(token)) return;
      receiveFromPage(this, JSON.parse(payload.slice(token.length)), (answer) => this.outbox.post(answer));
    });
    session.on("Runtime.consoleAPICalled", () => {
      // The browser would keep everything that the page ever logged.
      void session.send("Runtime.releaseObjectGroup", { objectGroup: "console" }).catch(() => {});
    });
    session.on("Runtime.executionContextCreated", ({ context }) => {
      const { frameId, isDefault } = context.auxData as unknown as { frameId: string; isDefault: boolean };
      if (isDefault) this.frame.noteContext(context.uniqueId, frameId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (!this.frame.holdsPage(frame.id) || frame.url === BLANK || frame.url === "about:blank") return;
      this.crashed = false;
      this.mainFrame.url = inProgram(frame.url);
      this.emit("did-navigate", {}, this.mainFrame.url, 200, "");
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (!this.frame.holdsPage(frameId)) return;
      this.mainFrame.url = inProgram(url);
      this.emit("did-navigate-in-page", {}, this.mainFrame.url, true);
    });
    session.on("Page.frameStartedLoading", ({ frameId }) => {
      if (this.frame.holdsPage(frameId)) this.isLoading = true;
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (!this.frame.holdsPage(frameId)) return;
      this.isLoading = false;
      this.emit("did-stop-loading");
      if (!this.mainFrame.url) return;
      this.emit("did-frame-finish-load", {}, true);
      this.emit("did-finish-load", {});
    });
    session.on("Page.windowOpen", ({ url }) => {
      this.openHandler({ url: inProgram(url) } as Parameters<WindowOpenHandler>[0]);
    });
    session.on("Inspector.targetCrashed", () => {
      this.crashed = true;
      this.emit("render-process-gone", {}, { reason: "crashed", exitCode: 1 });
    });
    // One round trip for all of it: the commands keep their order.
    await Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      // For a stack at each error that is made, the browser would read all of the page's code twice at the start.
      session.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
      session.send("Runtime.addBinding", { name: "__shellPost" }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: this.pageSource(token) }),
      guardPage(this, page, () => this.address),
    ]);
    this.page = page;
    return page;
  }

  private pageSource(token: string): string {
    const { preload, additionalArguments = [], backgroundThrottling = true } = this.preferences;
    const setUp = {
      token,
      argv: additionalArguments.map(inBrowser),
      platform: process.platform,
      accelerators: accelerators(this.menu),
      isAlwaysVisible: !backgroundThrottling,
    };
    const script = preload ? readFileSync(preload, "utf8") : "";
    const clock = SETTINGS.clockOffset === undefined ? "" : `(${shiftClock})(${SETTINGS.clockOffset});`;
    const storage = Object.entries(SETTINGS.storage ?? {}).map(([key, value]) => {
      const name = JSON.stringify(key);
      return `localStorage.getItem(${name}) ?? localStorage.setItem(${name}, ${JSON.stringify(JSON.stringify(value))});`;
    });
    const shell = `(${pageShell})(${JSON.stringify(setUp)}, function (require, process, module, exports) {${script}\n});`;
    const isFrame = `window === top && location.pathname === "${FRAME_PATH}"`;
    return `${clock}${storage.join("")}if (${isFrame}) addEventListener("DOMContentLoaded", () => (${menuBar})("${token}")); else ${shell}`;
  }
}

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

/**
 * The content of a window, shown by a page of the browser. If the user closes the page, the window can open it again.
 */
export class WebContents
  extends EventEmitter
  implements Pick<RealWebContents, "send" | "loadURL" | "loadFile" | "getURL" | "closeDevTools">
{
  /** Only messages from this frame are accepted, so every request has this object as its sender. */
  readonly mainFrame = { parent: null, url: "" };
  /** The browser's page. Undefined until the page is open, and after the user has closed it. */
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

  /** Opens the page, unless it is open already. Resolves when the page can load an address. */
  open(): Promise<BrowserPage> {
    this.opening ??= this.prepare();
    return this.opening;
  }

  /** Call after the user has closed the page. The window itself continues to exist. */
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

  /** Loads an address. Resolves when the page has finished loading. */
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

  /** Loads the window's last address again, if the user has closed its page. */
  async reopen(): Promise<void> {
    if (!this.opening && this.address) await this.loadURL(this.address).catch(() => {});
  }

  getURL(): string {
    return this.mainFrame.url;
  }

  send(channel: string, ...args: unknown[]): void {
    // `structuredClone` throws if the arguments can't be sent to another process, as Electron does.
    this.outbox.post({ kind: "push", channel, args: structuredClone(args) });
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.openHandler = handler;
  }

  async capturePage(rect?: Rectangle): Promise<NativeImage> {
    await this.open();
    return this.captureWindow(await this.frame.placeOf(rect));
  }

  /** Returns a picture of the area `part` of the window. Default: the whole window, including its menu bar. */
  async captureWindow(part?: Rectangle): Promise<NativeImage> {
    const { session } = await this.open();
    // Capture the whole window and cut out the part. Capturing only a part would visibly change the page's layout.
    const { data } = await session.send("Page.captureScreenshot", { format: "png" });
    const whole = new NativeImage(Buffer.from(data, "base64"));
    if (!part) return whole;
    const pixels = Number(await this.frame.run("devicePixelRatio"));
    const [x, y, width, height] = [part.x, part.y, part.width, part.height].map((each) => Math.round(each * pixels));
    return whole.crop({ x, y, width, height } as Rectangle);
  }

  isCrashed = (): boolean => this.crashed;

  /** Runs a script in the page. If the page is still loading, waits for the end of loading. */
  async executeJavaScript(code: string): Promise<unknown> {
    if (!this.mainFrame.url || this.isLoading) await once(this, "did-stop-loading");
    return this.evaluate(code);
  }

  async evaluate(code: string): Promise<unknown> {
    // A crashed page never answers. Electron waits forever in this case, so do the same.
    if (this.crashed) return new Promise(() => {});
    // Don't open the page again here, because this would also start the browser again.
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

  /** Does nothing, because the simulated Electron never opens developer tools. */
  closeDevTools(): void {}

  /**
   * Runs an editing command of the browser, such as "copy", at the cursor. The items of the menu use these commands.
   */
  edit(command: string): void {
    this.page?.session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] }).catch(() => {});
  }

  forcefullyCrashRenderer(): void {
    this.page?.session.send("Page.crash").catch(() => {});
  }

  /** Acts as if the user had clicked in the page. Emits "unresponsive" if the page doesn't react in time. */
  async press(): Promise<void> {
    if (this.isPressed) return;
    this.isPressed = true;
    const limit = setTimeout(() => this.emit("unresponsive"), HANGS_AFTER_MS);
    await Promise.race([this.evaluate("0"), once(this, "render-process-gone")]).catch(() => {});
    clearTimeout(limit);
    this.isPressed = false;
    this.emit("responsive");
  }

  /** Sets the window's menu. Sends its accelerators to the page, because the page receives the keys. */
  setMenu(menu: Menu | null): void {
    this.menu = menu;
    this.outbox.post({ kind: "accelerators", keys: accelerators(menu) });
    this.drawMenu();
  }

  drawMenu(): void {
    this.frame.draw(this.menu);
  }

  /** Clicks the menu item with this id. Does nothing if the item belongs to a menu that has been replaced. */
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
      // Release the logged objects, because the browser would otherwise keep them in memory forever.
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
    // Send all commands at once to save time. The browser executes them in this order.
    await Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      // Don't capture stacks, because the browser would then parse all of the page's code twice at the start.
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

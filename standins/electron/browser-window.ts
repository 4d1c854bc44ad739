import { EventEmitter } from "node:events";
import type { BrowserWindowConstructorOptions, BrowserWindow as RealWindow, Rectangle } from "electron";
import { app, emitCancellable } from "./app";
import { type BrowserPage, chromium } from "./chromium";
import { Menu, menuEvents } from "./menu";
import { SETTINGS } from "./settings";
import { WebContents } from "./web-contents";

type Methods =
  | "show"
  | "hide"
  | "focus"
  | "minimize"
  | "restore"
  | "maximize"
  | "unmaximize"
  | "close"
  | "destroy"
  | "isMaximized"
  | "isMinimized"
  | "isVisible"
  | "isFullScreen"
  | "isDestroyed"
  | "getBounds"
  | "setMaximumSize"
  | "setFullScreen"
  | "setMenu"
  | "loadURL"
  | "loadFile";

/** A window of the browser. Its state is stored here, because the main process reads the state synchronously. */
export class BrowserWindow extends EventEmitter implements Pick<RealWindow, Methods> {
  readonly webContents: WebContents;
  private state: "normal" | "maximized" | "fullscreen" = "normal";
  private minimized = false;
  private visible: boolean;
  private destroyed = false;
  /** The id of the last page for which this window's size was set. The size is set only once for each page. */
  private sizedPageId: string | undefined;
  private bounds: Rectangle;

  static getAllWindows(): BrowserWindow[] {
    return [...app.windows] as BrowserWindow[];
  }

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x = 0, y = 0, width = 800, height = 600, show = true, webPreferences = {} } = options;
    this.bounds = { x, y, width, height };
    this.visible = show;
    this.webContents = new WebContents(webPreferences);
    this.webContents.on("did-finish-load", () => {
      if (this.visible) return;
      this.emit("ready-to-show");
      if (!this.visible) void this.place();
    });
    app.windows.add(this);
    app.emit("web-contents-created", {}, this.webContents);
    void this.webContents.open().then(
      () => this.place(),
      () => {},
    );
  }

  loadURL = (address: string): Promise<void> => this.webContents.loadURL(address);
  loadFile = (path: string): Promise<void> => this.webContents.loadFile(path);

  show(): void {
    this.restore();
    this.visible = true;
    // When the user closes a window, its page is closed too. So open the page again.
    void this.webContents
      .reopen()
      .then(() => this.place())
      .then(() => this.bringForward());
    this.emit("show");
  }

  hide(): void {
    this.visible = false;
    void this.place();
    this.emit("hide");
  }

  focus(): void {
    this.bringForward();
    this.emit("focus");
  }

  minimize(): void {
    if (this.minimized) return;
    this.minimized = true;
    this.place();
    this.emit("minimize");
  }

  /**
   * Restores a minimized window, with the same events as on Windows: a full-screen window emits only
   * "enter-full-screen".
   */
  restore(): void {
    if (!this.minimized) return;
    this.minimized = false;
    this.place();
    if (this.state === "fullscreen") this.emit("enter-full-screen");
    else this.emit("restore");
    if (this.state === "maximized") this.emit("maximize");
  }

  maximize(): void {
    this.become("maximized", "maximize");
  }

  unmaximize(): void {
    this.become("normal", "unmaximize");
  }

  setFullScreen(on: boolean): void {
    this.become(on ? "fullscreen" : "normal", on ? "enter-full-screen" : "leave-full-screen");
  }

  close(): void {
    if (!this.destroyed && emitCancellable(this, "close")) this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    void this.webContents.close();
    this.emit("closed");
    app.forget(this);
  }

  isMaximized = (): boolean => this.state === "maximized";
  isMinimized = (): boolean => this.minimized;
  isFullScreen = (): boolean => this.state === "fullscreen";
  isVisible = (): boolean => this.visible;
  isDestroyed = (): boolean => this.destroyed;
  getBounds = (): Rectangle => ({ ...this.bounds });
  setMaximumSize(): void {}
  /** On macOS, windows have no menu of their own. All of them use the application menu. */
  setMenu(menu: object | null): void {
    if (process.platform !== "darwin") this.webContents.setMenu(menu as Menu | null);
  }

  private become(state: typeof this.state, event: string): void {
    if (this.state === state) return;
    this.state = state;
    void this.place();
    this.emit(event);
  }

  /** Brings the page to the front. Otherwise a restored window would receive no keys before the first click. */
  private bringForward(): void {
    this.webContents.page?.session.send("Page.bringToFront").catch(() => {});
  }

  private async place(): Promise<void> {
    const { page } = this.webContents;
    if (!page) return;
    // Don't minimize a window whose page isn't loaded yet, because it usually becomes visible a moment later.
    const isHidden = this.minimized || (!this.visible && this.webContents.getURL() !== "");
    // Without a screen there is nothing to hide, and a minimized browser would stop painting.
    const windowState = isHidden && !SETTINGS.headless ? ("minimized" as const) : this.state;
    // Set the size only once for each page, because the user may have resized the window since.
    const isNew = this.sizedPageId !== page.targetId;
    this.sizedPageId = page.targetId;
    if (isNew && !SETTINGS.headless) this.bounds = await fitOnScreen(page, this.bounds).catch(() => this.bounds);
    const { x: left, y: top, width, height } = this.bounds;
    await setBounds(page, [
      ...(isNew ? [{ left, top, width, height }] : []),
      // The browser changes to another state only from the normal one, so set the normal state first.
      { windowState: "normal" },
      ...(windowState === "normal" ? [] : [{ windowState }]),
    ]).catch(() => {});
  }
}

type Bounds = Partial<Record<"left" | "top" | "width" | "height", number>> & {
  windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
};

/**
 * Moves and shrinks a window so that it fits on the screen. This is needed because the main process chooses the
 * position before the browser knows the screen's size.
 */
async function fitOnScreen({ session }: BrowserPage, wanted: Rectangle): Promise<Rectangle> {
  const expression = "[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]";
  const { result } = await session.send("Runtime.evaluate", { expression, returnByValue: true });
  const [left, top, roomAcross, roomDown] = result.value as [number, number, number, number];
  const width = Math.min(wanted.width, roomAcross);
  const height = Math.min(wanted.height, roomDown);
  const x = Math.max(left, Math.min(wanted.x, left + roomAcross - width));
  const y = Math.max(top, Math.min(wanted.y, top + roomDown - height));
  return { x, y, width, height };
}

async function setBounds({ session, targetId }: BrowserPage, steps: Bounds[]): Promise<void> {
  const { windowId } = await session.send("Browser.getWindowForTarget", { targetId });
  for (const bounds of steps) await session.send("Browser.setWindowBounds", { windowId, bounds });
}

chromium.on("gone", (targetId: string) => {
  const window = BrowserWindow.getAllWindows().find(({ webContents }) => webContents.page?.targetId === targetId);
  window?.webContents.lose();
  window?.close();
  // There is no tray icon to click, so print how to open the window again.
  if (window && !window.isDestroyed())
    console.log("The terminal runs on without its window. Start it again to see it; Ctrl+C ends it.");
});

menuEvents.on("changed", () => {
  for (const { webContents } of BrowserWindow.getAllWindows()) webContents.setMenu(Menu.getApplicationMenu());
});
menuEvents.on("item", () => {
  for (const { webContents } of BrowserWindow.getAllWindows()) webContents.drawMenu();
});
menuEvents.on("role", (role) => {
  if (role === "quit") app.quit();
  const window = BrowserWindow.getAllWindows()[0];
  if (role === "togglefullscreen") window?.setFullScreen(!window.isFullScreen());
});

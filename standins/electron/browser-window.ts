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
  | "getTitle"
  | "setMaximumSize"
  | "setFullScreen"
  | "setMenu"
  | "loadURL"
  | "loadFile";

/** A window of the browser. Its state is kept here, since the host asks for it without waiting. */
export class BrowserWindow extends EventEmitter implements Pick<RealWindow, Methods> {
  readonly webContents: WebContents;
  readonly isModal: boolean;
  private state: "normal" | "minimized" | "maximized" | "fullscreen" = "normal";
  private visible: boolean;
  private destroyed = false;
  private readonly bounds: Rectangle;

  static getAllWindows(): BrowserWindow[] {
    return [...app.windows] as BrowserWindow[];
  }

  constructor(private readonly options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x = 0, y = 0, width = 800, height = 600, show = true, modal = false, webPreferences = {} } = options;
    this.bounds = { x, y, width, height };
    this.visible = show;
    this.isModal = modal;
    this.webContents = new WebContents(webPreferences);
    this.webContents.on("did-finish-load", () => this.visible || this.emit("ready-to-show"));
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
    this.visible = true;
    // Whoever closed the window closed its page as well.
    void this.webContents.reopen().then(() => this.place());
    this.emit("show");
  }

  hide(): void {
    this.visible = false;
    this.place();
    this.emit("hide");
  }

  focus(): void {
    this.webContents.page?.session.send("Page.bringToFront").catch(() => {});
    this.emit("focus");
  }

  minimize(): void {
    this.become("minimized", "minimize");
  }

  restore(): void {
    this.become("normal", "restore");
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
  isMinimized = (): boolean => this.state === "minimized";
  isFullScreen = (): boolean => this.state === "fullscreen";
  isVisible = (): boolean => this.visible;
  isDestroyed = (): boolean => this.destroyed;
  getBounds = (): Rectangle => ({ ...this.bounds });
  getTitle = (): string => this.options.title ?? "";
  setMaximumSize(): void {}
  /** On macOS all windows share the program's. */
  setMenu(menu: object | null): void {
    if (process.platform !== "darwin") this.webContents.setMenu(menu as Menu | null);
  }

  private become(state: typeof this.state, event: string): void {
    if (this.state === state) return;
    this.state = state;
    this.place();
    this.emit(event);
  }

  private place(): void {
    const { page } = this.webContents;
    if (page) this.placePage(page).catch(() => {});
  }

  private async placePage({ session, targetId }: BrowserPage): Promise<void> {
    const { windowId } = await session.send("Browser.getWindowForTarget", { targetId });
    const state = this.visible ? this.state : "minimized";
    // Without a screen there is nothing to hide, and a browser that thinks itself minimized stops painting.
    const windowState = SETTINGS.headless && state === "minimized" ? "normal" : state;
    const { x: left, y: top, width, height } = this.bounds;
    // The browser takes a size, or another state, only in the normal one.
    await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    const bounds = windowState === "normal" ? { left, top, width, height } : { windowState };
    await session.send("Browser.setWindowBounds", { windowId, bounds });
  }
}

chromium.on("gone", (targetId: string) => {
  const window = BrowserWindow.getAllWindows().find(({ webContents }) => webContents.page?.targetId === targetId);
  window?.webContents.lose();
  window?.close();
  // There is no tray icon to click.
  if (window && !window.isDestroyed())
    console.log("The terminal runs on without its window. Start it again to see it; Ctrl+C ends it.");
});

menuEvents.on("changed", () => {
  for (const { webContents } of BrowserWindow.getAllWindows()) webContents.setMenu(Menu.getApplicationMenu());
});
menuEvents.on("role", (role) => {
  if (role === "quit") app.quit();
  const window = BrowserWindow.getAllWindows()[0];
  if (role === "togglefullscreen") window?.setFullScreen(!window.isFullScreen());
});

import type { Rectangle } from "electron";
import type { BrowserPage } from "./chromium";
import { drawnItems, type Menu } from "./menu";
import { FRAME_PATH, inBrowser } from "./protocol";
import { IS_DECORATED } from "./settings";

/**
 * Shows a page below a menu bar. The window then loads another document, which contains the menu bar and a frame with
 * the page. So the page has its own viewport and doesn't notice the menu bar. Both documents have the same origin, so
 * they share one process and one storage.
 */
export class WindowFrame {
  /** Passed to `Runtime.evaluate` to run a script in the page's frame. Empty if the page isn't inside a frame. */
  context: { uniqueContextId?: string } = {};
  private isShown = false;

  constructor(private readonly getPage: () => BrowserPage | undefined) {}

  /** Returns the address that the window must load to show this page. Only the program's own pages get a menu bar. */
  addressFor(page: string, menu: Menu | null): string {
    const url = inBrowser(page);
    this.isShown = IS_DECORATED && menu !== null && url !== page;
    this.context = {};
    return this.isShown ? `${new URL(url).origin}${FRAME_PATH}?${encodeURIComponent(url)}` : url;
  }

  /**
   * Returns true if the frame with this id contains the page. Without a menu bar, this is the window's main frame. With
   * a menu bar, it is the only inner frame, because the program's pages contain no frames themselves.
   */
  holdsPage(frameId: string): boolean {
    return (frameId === this.getPage()?.targetId) !== this.isShown;
  }

  noteContext(uniqueContextId: string, frameId: string): void {
    if (this.isShown && this.holdsPage(frameId)) this.context = { uniqueContextId };
  }

  draw(menu: Menu | null): void {
    if (this.isShown) this.run(`globalThis.__drawMenu?.(${JSON.stringify(drawnItems(menu))})`).catch(() => {});
  }

  /**
   * Converts a rectangle in the page to window coordinates. Without `part`, returns the rectangle of the whole page, or
   * undefined if the page fills the window.
   */
  async placeOf(part: Rectangle | undefined): Promise<Rectangle | undefined> {
    if (!this.isShown) return part;
    const page = (await this.run("document.querySelector('iframe').getBoundingClientRect().toJSON()")) as Rectangle;
    return part ? { ...part, x: page.x + part.x, y: page.y + part.y } : page;
  }

  /** Runs an expression in the window's own document, not in the page's frame. */
  async run(expression: string): Promise<unknown> {
    const wanted = { expression, awaitPromise: true, returnByValue: true };
    const answer = await this.getPage()?.session.send("Runtime.evaluate", wanted);
    return answer?.result.value;
  }
}

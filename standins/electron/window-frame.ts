import type { Rectangle } from "electron";
import type { BrowserPage } from "./chromium";
import { drawnItems, type Menu } from "./menu";
import { FRAME_PATH, inBrowser } from "./protocol";
import { IS_DECORATED } from "./settings";

/**
 * Where a window has a menu bar, it shows a document of the shell's own that holds the bar and, in a frame, the page. So the
 * page has a viewport to itself and knows of no bar. Both have one origin, and with it one process and one storage.
 */
export class WindowFrame {
  /** Names the page's context to the browser where the window's own document is another. */
  context: { uniqueContextId?: string } = {};
  private isShown = false;

  constructor(private readonly getPage: () => BrowserPage | undefined) {}

  /** What the window must load to show this page. Only the program's own have a bar above them. */
  addressFor(page: string, menu: Menu | null): string {
    const url = inBrowser(page);
    this.isShown = IS_DECORATED && menu !== null && url !== page;
    this.context = {};
    return this.isShown ? `${new URL(url).origin}${FRAME_PATH}?${encodeURIComponent(url)}` : url;
  }

  /** The program's pages have no frames in them, so below the bar there is but one. */
  holdsPage(frameId: string): boolean {
    return (frameId === this.getPage()?.targetId) !== this.isShown;
  }

  noteContext(uniqueContextId: string, frameId: string): void {
    if (this.isShown && this.holdsPage(frameId)) this.context = { uniqueContextId };
  }

  draw(menu: Menu | null): void {
    if (this.isShown) this.run(`globalThis.__drawMenu?.(${JSON.stringify(drawnItems(menu))})`).catch(() => {});
  }

  /** A part of the page, or the whole of it, as a part of the window. */
  async placeOf(part: Rectangle | undefined): Promise<Rectangle | undefined> {
    if (!this.isShown) return part;
    const page = (await this.run("document.querySelector('iframe').getBoundingClientRect().toJSON()")) as Rectangle;
    return part ? { ...part, x: page.x + part.x, y: page.y + part.y } : page;
  }

  /** In the window's own document. */
  async run(expression: string): Promise<unknown> {
    const wanted = { expression, awaitPromise: true, returnByValue: true };
    const answer = await this.getPage()?.session.send("Runtime.evaluate", wanted);
    return answer?.result.value;
  }
}

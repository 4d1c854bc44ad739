import { chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { benchHost } from "./chart-host";
import { showWindows } from "./chart-page";
import type { Row } from "./row";

const CHARTS = 4;
/** The other panels, one of each kind. */
const OTHERS =
  "watchlist trade positions history account ai pending calendar news coach whale marketWeather marktkompass profil tagebuch protokoll";
const KINDS = [...Array<string>(CHARTS).fill("chart"), ...OTHERS.split(" ")];
const PANELS = KINDS.length;
const MOVES = 240;

export const row: Row = {
  name: `Dragging a window among ${PANELS} panels`,
  unit: "fps",
  against: "an empty page",
  async measure() {
    const browser = await chromium.launch({
      executablePath: needChromium(),
      args: ["--allow-file-access-from-files"],
    });
    try {
      const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
      await page.addInitScript(benchHost, 2000);
      await page.addInitScript(countContentRenders);
      await showPanels(page);
      const title = page.locator("main section header").last();
      const { x = 0, y = 0 } = (await title.boundingBox()) ?? {};
      await page.mouse.move(x + 60, y + 10);
      const before = await renders(page);
      await page.mouse.down();
      const value = await frameRate(page, x + 60, y + 10);
      await page.mouse.up();
      const rendered = (await renders(page)) - before;
      if (before < PANELS || rendered > 0) throw new Error(`the drag rendered the contents of ${rendered} panels`);
      await page.goto("about:blank");
      return { value, baseline: await frameRate(page, 100, 100) };
    } finally {
      await browser.close();
    }
  },
};

/** Returns the frames per second while the pointer moves as fast as the browser allows. */
async function frameRate(page: Page, x: number, y: number): Promise<number> {
  await page.evaluate(() => {
    const counter = { frames: 0, begin: performance.now() };
    const count = () => {
      counter.frames += 1;
      requestAnimationFrame(count);
    };
    requestAnimationFrame(count);
    Object.assign(window, { counter });
  });
  for (let move = 0; move < MOVES; move++) await page.mouse.move(x + (move % 60) * 4, y + (move % 40) * 3);
  return page.evaluate(() => {
    const { frames, begin } = (window as unknown as { counter: { frames: number; begin: number } }).counter;
    return (frames * 1000) / (performance.now() - begin);
  });
}

async function showPanels(page: Page): Promise<void> {
  const panels = KINDS.map((component, at) => ({
    id: `${component}-${at + 1}`,
    component,
    title: component,
    x: (at % 5) * 240,
    y: Math.floor(at / 5) * 180,
    width: 480,
    height: 320,
    z: at + 1,
  }));
  await showWindows(page, panels);
  await page.waitForFunction((count) => window.bench.painted() >= count, CHARTS);
  await page.waitForTimeout(1000);
}

const renders = (page: Page) => page.evaluate(() => (window as unknown as { contentRenders: number }).contentRenders);

interface Fiber {
  flags: number;
  stateNode: unknown;
  alternate: Fiber | null;
  child: Fiber | null;
  sibling: Fiber | null;
}

/**
 * Counts how often the contents of panels are rendered. React reports every commit to its developer tools, so this
 * function takes their place. A part that wasn't rendered has the same `child` as before. What a panel renders by
 * itself is deeper in the tree and doesn't count.
 */
function countContentRenders() {
  const counted = Object.assign(window, { contentRenders: 0 });
  const visit = ({ stateNode, alternate, child }: Fiber) => {
    if (alternate?.child === child) return;
    if (stateNode instanceof HTMLElement && stateNode.matches("main section > header + div")) {
      if (child && child.flags & 1) counted.contentRenders += 1;
      return;
    }
    for (let next = child; next; next = next.sibling) visit(next);
  };
  const hook = {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberRoot: (_renderer: number, root: { current: Fiber }) => visit(root.current),
    onCommitFiberUnmount: () => {},
  };
  Object.assign(window, { __REACT_DEVTOOLS_GLOBAL_HOOK__: hook });
}

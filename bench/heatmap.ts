import { chromium } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { benchHost } from "./chart-host";
import { showWindows } from "./chart-page";
import type { Row } from "./row";

/** The panel is wide enough for 600 columns of cells. */
const PANEL = { id: "heat", component: "liquidityHeatmap", title: "", x: 0, y: 0, width: 1312, height: 860, z: 1 };
const FRAMES = 200;
const AGAINST = "the same without any books";

type Gesture = "drag" | "wheel";
interface Figures {
  /** The median of the script time for drawing a frame. */
  redrawMs: number;
  fps: number;
}

const measured = new Map<string, Promise<Figures>>();

function figuresOf(gesture: Gesture, hasBooks: boolean): Promise<Figures> {
  const key = `${gesture} ${hasBooks}`;
  const known = measured.get(key) ?? follow(gesture, hasBooks);
  measured.set(key, known);
  return known;
}

const rowOf = (name: string, unit: Row["unit"], gesture: Gesture, figure: (figures: Figures) => number): Row => ({
  name,
  unit,
  against: AGAINST,
  async measure() {
    return { value: figure(await figuresOf(gesture, true)), baseline: figure(await figuresOf(gesture, false)) };
  },
});

export const row = [
  rowOf("Redraw of a heatmap of 600 x 1,200 cells while it is dragged", "ms", "drag", ({ redrawMs }) => redrawMs),
  rowOf("Dragging it", "fps", "drag", ({ fps }) => fps),
  rowOf("Zooming it with the wheel", "fps", "wheel", ({ fps }) => fps),
];

async function follow(gesture: Gesture, hasBooks: boolean): Promise<Figures> {
  const browser = await chromium.launch({
    executablePath: needChromium(),
    args: ["--allow-file-access-from-files"],
  });
  try {
    const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
    await page.addInitScript(benchHost, 10);
    await page.addInitScript(recordBooks, hasBooks);
    await showWindows(page, [PANEL]);
    await page.locator("main canvas").waitFor();
    await page.waitForTimeout(2500);
    return await page.evaluate(playGesture, { gesture, frames: FRAMES });
  } finally {
    await browser.close();
  }
}

/** Runs in the page. Makes one step of the gesture in each frame. */
async function playGesture({ gesture, frames }: { gesture: Gesture; frames: number }): Promise<Figures> {
  const canvas = document.querySelector("main canvas");
  if (!canvas) throw new Error("There is no heatmap");
  const at = (step: number) => ({ bubbles: true, clientX: 500 + (step % 60), clientY: 400 + (step % 40), button: 0 });
  const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now())));
  if (gesture === "drag") canvas.dispatchEvent(new PointerEvent("pointerdown", at(0)));
  const times: number[] = [];
  const begin = performance.now();
  for (let step = 1; step <= frames; step++) {
    // The event makes the page request a frame, in which it redraws the heatmap. Frame callbacks run in the order of
    // their requests, so the time between `before` and `after` is the drawing time.
    const before = nextFrame();
    if (gesture === "drag") window.dispatchEvent(new PointerEvent("pointermove", at(step)));
    else canvas.dispatchEvent(new WheelEvent("wheel", { ...at(0), deltaY: step % 8 < 4 ? -100 : 100 }));
    const after = nextFrame();
    times.push(-(await before) + (await after));
  }
  const fps = (frames * 1000) / (performance.now() - begin);
  window.dispatchEvent(new PointerEvent("pointerup", at(0)));
  return { redrawMs: times.sort((one, other) => one - other)[frames / 2] ?? 0, fps };
}

/**
 * Runs in the page before its own scripts. Simulates a server that has recorded an order book every 6 s, with an order
 * in every price band.
 */
function recordBooks(hasBooks: boolean): void {
  const groups = { state: { groupSymbols: { blue: "BTCUSD" } }, version: 0 };
  const set = Storage.prototype.setItem;
  Storage.prototype.setItem = function (key, value) {
    set.call(this, key, key === "brantel-symbol-groups-v1" ? JSON.stringify(groups) : value);
  };
  const [mid, band] = [95_400, 4.78];
  const frameAt = (ts: number) => {
    const side = (direction: number) =>
      Array.from({ length: 650 }, (_, at) => {
        const price = (Math.round(mid / band) + direction * at - (direction < 0 ? 1 : 0)) * band;
        return [price, 1 + ((at * 7919 + ts / 60_000) % 97)];
      });
    return { ts, mid, b: side(-1), a: side(1) };
  };
  const read = async ({ url }: { url: string }) => {
    const { pathname, searchParams } = new URL(url);
    if (!pathname.endsWith("/orderbook-bands")) return { status: 404, ok: false, data: {} };
    const [from, to] = [Number(searchParams.get("from")), Number(searchParams.get("to"))];
    const count = hasBooks ? Math.floor((to - from) / 6000) : 0;
    const frames = Array.from({ length: count }, (_, at) => frameAt(Math.round(from + at * 6000)));
    return { status: 200, ok: true, data: { ok: true, bucketSize: band, frames, truncated: false } };
  };
  const { terminal } = window as unknown as { terminal: Record<string, unknown> };
  const api = new Proxy(terminal.api as object, {
    get: (target, name) => (name === "fetch" ? read : Reflect.get(target, name)),
  });
  Object.assign(window, {
    terminal: new Proxy(terminal, { get: (target, name: string) => (name === "api" ? api : target[name]) }),
    fetch: () => Promise.reject(new Error("offline")),
    WebSocket: class extends EventTarget {
      close() {}
    },
  });
}

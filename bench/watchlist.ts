import { type CDPSession, chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { benchHost } from "./chart-host";
import { showWindows } from "./chart-page";
import type { Row } from "./row";

const SYMBOLS = Array.from({ length: 200 }, (_, at) => `S${at}`);
const PRICES_PER_SECOND = 5;
const SECONDS = 4;
const WINDOW = { id: "watchlist", component: "watchlist", title: "", x: 0, y: 0, width: 420, height: 780, z: 1 };

interface Figures {
  /** The work of the page's main thread per second, in ms. */
  work: number;
  /** The mean time between two frames, in ms. */
  frame: number;
}

let measured: Promise<{ value: Figures; baseline: Figures }> | undefined;

const rowOf = (name: string, figure: keyof Figures): Row => ({
  name,
  unit: "ms",
  against: "a bare table written at each price",
  async measure() {
    measured ??= compare();
    const { value, baseline } = await measured;
    return { value: value[figure], baseline: baseline[figure] };
  },
});

export const row = [
  rowOf("Work per second for a watchlist of 200 symbols at 5 prices a second, scrolled", "work"),
  rowOf("Time between its frames meanwhile", "frame"),
];

async function compare() {
  const browser = await chromium.launch({
    executablePath: needChromium(),
    args: ["--allow-file-access-from-files"],
  });
  const measure = async (show: (page: Page) => Promise<void>) => {
    const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
    await page.addInitScript(benchHost, 10);
    await show(page);
    const figures = await scroll(page, await page.context().newCDPSession(page));
    await page.close();
    return figures;
  };
  try {
    return { value: await measure(showWatchlist), baseline: await measure(showBareTable) };
  } finally {
    await browser.close();
  }
}

async function showWatchlist(page: Page): Promise<void> {
  await page.addInitScript((symbols) => {
    localStorage.setItem("brantel-favorites-v1", JSON.stringify({ state: { symbols }, version: 0 }));
  }, SYMBOLS);
  await showWindows(page, [WINDOW]);
  await page.getByRole("row", { name: /^S1 / }).waitFor();
  // The terminal ignores prices until it has loaded the account's symbols. So send prices until one of them is shown.
  await page.waitForFunction(() => {
    window.bench.tick("S1");
    return /\d\.\d{5}/.test(document.querySelector("[role=grid]")?.textContent ?? "");
  });
}

async function showBareTable(page: Page): Promise<void> {
  await page.goto("about:blank");
  await page.evaluate((symbols) => {
    const place = document.body.appendChild(document.createElement("div"));
    place.style.cssText = "height: 780px; width: 420px; overflow: auto";
    place.innerHTML = `<table role="grid">${symbols.map((name) => `<tr><td>${name}<td><td>`).join("")}</table>`;
    const rows = new Map([...place.querySelectorAll("tr")].map((line, at) => [symbols[at], line]));
    window.terminal?.bridge.onTick(({ symbol, bid, ask }) => {
      const [, first, second] = rows.get(symbol)?.cells ?? [];
      if (first) first.textContent = bid.toFixed(5);
      if (second) second.textContent = ask.toFixed(5);
    });
  }, SYMBOLS);
}

async function scroll(page: Page, cdp: CDPSession): Promise<Figures> {
  await cdp.send("Performance.enable");
  const work = async () => {
    const { metrics } = await cdp.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0) * 1000;
  };
  const before = await work();
  const frame = await page.evaluate(
    async ({ symbols, perSecond, ms }) => {
      let place = document.querySelector("[role=grid]")?.parentElement;
      while (place && place.scrollHeight <= place.clientHeight) place = place.parentElement;
      if (!place) throw new Error("the list doesn't scroll");
      let told = 0;
      const begin = performance.now();
      const passed = () => performance.now() - begin;
      const timer = setInterval(() => {
        for (const due = (passed() / 1000) * perSecond * symbols.length; told < due; told++)
          window.bench.tick(symbols[told % symbols.length]);
      }, 5);
      let frames = 0;
      for (; passed() < ms; frames++) {
        place.scrollTop = 1500 * (1 - Math.cos(passed() / 600));
        await new Promise(requestAnimationFrame);
      }
      clearInterval(timer);
      return passed() / frames;
    },
    { symbols: SYMBOLS, perSecond: PRICES_PER_SECOND, ms: SECONDS * 1000 },
  );
  return { work: ((await work()) - before) / SECONDS, frame };
}

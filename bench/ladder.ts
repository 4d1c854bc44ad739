import { chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { benchHost } from "./chart-host";
import { showWindows } from "./chart-page";
import type { Row } from "./row";

const PUSHES_PER_SECOND = 20;
const SECONDS = 5;
const WINDOW = { id: "dom", component: "dom", title: "", x: 0, y: 0, width: 420, height: 780, z: 1 };
const SOURCE = { marketType: "futures", unit: "usd", sourceOverride: "bitget" };

export const row: Row = {
  name: `Page's thread for a ladder at ${PUSHES_PER_SECOND} book pushes a second`,
  unit: "%",
  against: "the terminal without the ladder, which reads the pushes",
  async measure() {
    const browser = await chromium.launch({
      executablePath: needChromium(),
      args: ["--allow-file-access-from-files"],
    });
    const measure = async (component: string) => {
      const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
      await page.addInitScript(benchHost, 10);
      await page.addInitScript(playBook, { perSecond: PUSHES_PER_SECOND, source: SOURCE });
      await showWindows(page, [{ ...WINDOW, component }], "BTCUSD");
      await page.waitForTimeout(3000);
      if (component === "dom") await page.locator("canvas").waitFor();
      const share = await shareOfCore(page);
      await page.close();
      return share;
    };
    try {
      return { value: await measure("dom"), baseline: await measure("news") };
    } finally {
      await browser.close();
    }
  },
};

async function shareOfCore(page: Page): Promise<number> {
  const cdp = await page.context().newCDPSession(page);
  await cdp.send("Performance.enable");
  const work = async () => {
    const { metrics } = await cdp.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "ThreadTime")?.value ?? 0;
  };
  const before = await work();
  await page.waitForTimeout(SECONDS * 1000);
  return ((await work()) - before) * (100 / SECONDS);
}

/**
 * Runs in the page before its own scripts. Simulates an exchange whose order book changes all the time, even if no
 * panel shows it.
 */
function playBook({ perSecond, source }: { perSecond: number; source: object }): void {
  localStorage.setItem("brantel-orderflow-v1", JSON.stringify({ state: source, version: 0 }));
  const levels = (direction: number, count: number) =>
    Array.from({ length: count }, () => {
      const away = Math.floor(200 * Math.random() ** 2);
      return [(95_400 + (direction * (2 * away + 1)) / 20).toFixed(2), (5 * Math.random()).toFixed(4)];
    });
  const push = (count: number, action: string) =>
    JSON.stringify({
      action,
      arg: { instType: "USDT-FUTURES", channel: "books", instId: "BTCUSDT" },
      data: [{ bids: levels(-1, count), asks: levels(1, count), ts: String(Date.now()) }],
    });
  const sockets = new Set<{ onmessage?: (event: { data: string }) => void }>();
  class BookSocket {
    onopen?: () => void;
    onmessage?: (event: { data: string }) => void;
    constructor() {
      setTimeout(() => {
        this.onopen?.();
        this.onmessage?.({ data: push(400, "snapshot") });
        sockets.add(this);
      });
    }
    send() {}
    close() {
      sockets.delete(this);
    }
  }
  Object.assign(window, { WebSocket: BookSocket });
  const pushes = Array.from({ length: 200 }, () => push(20, "update"));
  let sent = 0;
  setInterval(() => {
    const data = pushes[sent++ % pushes.length] ?? "";
    if (sockets.size === 0) JSON.parse(data);
    for (const socket of sockets) socket.onmessage?.({ data });
  }, 1000 / perSecond);
}

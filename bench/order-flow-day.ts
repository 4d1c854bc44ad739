import { createServer } from "node:http";
import { type CDPSession, chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { type Loopback, listenOnLoopback } from "../standins/loopback";
import { startWorld, type World } from "../standins/world";
import { benchHost } from "./chart-host";
import { heapOf, showWindows } from "./chart-page";
import { type Delivery, playDay, type Wish } from "./day-page";
import type { Row } from "./row";

const SYMBOL = "BTCUSD";
const CHART = "chart";
const PANELS = [
  CHART,
  "dom",
  "liquidityHeatmap",
  "liquidityHeatmap",
  "liquidationHeatmap",
  "marketWeather",
  "marktkompass",
  "profil",
  "volumeProfile",
];
/** Each feed speaks so often: with all that came meanwhile, no trade is left out. */
const STEP_MS = 12_000;
/** What the page does every second it does as rarely, or a day would take an hour. Its books still fill in ten. */
const LEAST_EVERY_MS = 6000;
/** Between two pictures, as if the window were behind others for the most part. */
const FRAME_MS = 60_000;
const HOUR_MS = 3_600_000;
/** By then every store that is bounded is full; a chart's 500 minutes take the longest. */
const FULL_HOURS = 10;
const DAY_HOURS = 24;

interface Held {
  heapMB: number;
  nodes: number;
  listeners: number;
  timers: number;
  sockets: number;
}

let measured: Promise<{ full: Held; end: Held }> | undefined;

async function measureDay() {
  const known = new Map<number, Held>();
  await passDay([FULL_HOURS, DAY_HOURS], (hour, held) => known.set(hour, held));
  return { full: known.get(FULL_HOURS) as Held, end: known.get(DAY_HOURS) as Held };
}

const rowOf = (name: string, unit: Row["unit"], figure: (held: Held) => number): Row => ({
  name,
  unit,
  against: `the same after ${FULL_HOURS} hours`,
  async measure() {
    measured ??= measureDay();
    const { full, end } = await measured;
    return { value: figure(end), baseline: figure(full) };
  },
});

export const row = [
  rowOf("Script memory of all order-flow panels after a day", "MB", ({ heapMB }) => heapMB),
  rowOf(
    "Their nodes, listeners, timers and sockets",
    "in all",
    ({ nodes, listeners, timers, sockets }) => nodes + listeners + timers + sockets,
  ),
];

/** The exchanges, the server and the page live through the same hours, in quick motion. */
async function passDay(hours: readonly number[], tell: (hour: number, held: Held) => void): Promise<void> {
  const world = await startWorld({ seed: 3, alwaysOpen: true, exchanges: ["bitget"] });
  const server = await serveWorld(world);
  const browser = await chromium.launch({
    executablePath: needChromium(),
    args: ["--allow-file-access-from-files"],
  });
  try {
    world.clock.speed(0);
    const begin = world.clock.now();
    const page = await browser.newPage({ viewport: { width: 1480, height: 900 } });
    await page.addInitScript(playDay, {
      start: begin,
      server: `http://127.0.0.1:${server.port}`,
      leastEveryMs: LEAST_EVERY_MS,
    });
    await page.addInitScript(benchHost, 10);
    await page.addInitScript(askWorld);
    await page.addInitScript(showAll, CHART);
    await showWindows(page, PANELS.map(windowOf), SYMBOL);
    const cdp = await page.context().newCDPSession(page);
    const sockets = new WorldSockets(world);
    for (let passed = STEP_MS; passed <= (hours.at(-1) ?? 0) * HOUR_MS; passed += STEP_MS) {
      world.clock.set(begin + passed);
      // The tool that carries it is slow with anything but texts.
      const deliveries = JSON.stringify(await sockets.collect());
      const hasFrame = passed < 60_000 || passed % FRAME_MS === 0;
      const wishes = await page.evaluate(([ms, sent, drawn]) => window.day.pass(ms, sent, drawn), [
        STEP_MS,
        deliveries,
        hasFrame,
      ] as const);
      sockets.take(wishes);
      if (hours.includes(passed / HOUR_MS)) tell(passed / HOUR_MS, await heldBy(page, cdp));
    }
  } finally {
    await browser.close();
    await server.close();
    await world.stop();
  }
}

declare global {
  interface Window {
    day: ReturnType<typeof playDay>;
  }
}

const windowOf = (component: string, at: number) => ({
  id: component === CHART ? CHART : `${component}-${at}`,
  component,
  title: "",
  x: (at % 3) * 480,
  y: Math.floor(at / 3) * 270,
  width: 475,
  height: 265,
  z: at + 1,
});

/** Runs in the page: the server is asked through the host, whose other parts are those of every bench. */
function askWorld(): void {
  const { terminal } = window as unknown as { terminal: Record<string, object> };
  const read = async ({ url }: { url: string }) => {
    // Without a broker the chart shows the prices of the user's exchange.
    if (url.includes("/api/bridge/")) return { status: 200, ok: true, data: { connected: false, connections: [] } };
    const { status, text } = window.day.ask(url);
    return { status, ok: status === 200, data: text && JSON.parse(text) };
  };
  const getStatus = async () => ({ connections: [] });
  const played = { api: { fetch: read }, app: { appUrl: "https://kestrova.test" }, bridge: { getStatus } };
  const groups = Object.entries(played).map(([name, own]) => {
    const group = terminal[name] as object;
    return [name, new Proxy(own, { get: (target, key) => Reflect.get(key in target ? target : group, key) })];
  });
  const known = Object.fromEntries(groups);
  const all = new Proxy(terminal, { get: (target, name: string) => known[name] ?? target[name] });
  Object.assign(window, { terminal: all });
}

/** Runs in the page before its own scripts: a chart with everything that the order flow has for it. */
function showAll(chart: string): void {
  const byPanel = (settings: object) =>
    JSON.stringify({ state: { byPanel: { [chart]: { enabled: true, ...settings } } }, version: 0 });
  localStorage.setItem("brantel-footprint-v1", byPanel({}));
  localStorage.setItem("brantel-profil-overlay-v1", byPanel({ bereich: "jeTag" }));
  localStorage.setItem("brantel-zones-v1", byPanel({ source: "both" }));
  localStorage.setItem("brantel-liq-blasen-v1", byPanel({}));
  // The second heatmap shows the other book.
  const sources = ["binance", "bitget"];
  const { getItem } = Storage.prototype;
  Storage.prototype.getItem = function (key) {
    return (key === "terminal.liqmap.source" && sources.shift()) || getItem.call(this, key);
  };
}

async function heldBy(page: Page, cdp: CDPSession): Promise<Held> {
  await heapOf(page, cdp);
  // Books are kept in arrays outside the scripts' own heap.
  const { usedSize, backingStorageSize } = await cdp.send("Runtime.getHeapUsage");
  const { nodes, jsEventListeners: listeners } = await cdp.send("Memory.getDOMCounters");
  const { timers, sockets } = await page.evaluate(() => window.day.held());
  return { heapMB: (usedSize + backingStorageSize) / 1e6, nodes, listeners, timers, sockets };
}

/** The world's routes below the names of their hosts, without the cost of a safe line for each request. */
function serveWorld({ server, exchanges, env }: World): Promise<Loopback> {
  const handlers = [server, ...Object.values(exchanges)];
  return listenOnLoopback(
    createServer((request, response) => {
      const [, host = "", path] = /^\/([^/]+)(.*)$/.exec(request.url ?? "") ?? [];
      request.url = path;
      request.headers.cookie = env.KESTROVA_WORLD_SESSION;
      response.setHeader("Access-Control-Allow-Origin", "*");
      const handler = handlers.find(({ hosts }) => hosts.includes(host));
      if (handler) void handler.request(request, response);
      else response.writeHead(404).end();
    }),
  );
}

/** The other ends of the page's sockets. */
class WorldSockets {
  private readonly open = new Map<number, (text: string | undefined) => void>();
  private sent: Delivery[] = [];

  constructor(private readonly world: World) {}

  /** Everything that has come since the last time. */
  async collect(): Promise<Delivery[]> {
    // What repeats in the world is due with its clock, and comes in its turn.
    await new Promise((resolve) => setTimeout(resolve, 1));
    return this.sent.splice(0);
  }

  take(wishes: readonly Wish[]): void {
    for (const { id, address, text } of wishes) {
      if (address !== undefined) this.connect(id, address);
      else this.open.get(id)?.(text);
      if (address === undefined && text === undefined) this.open.delete(id);
    }
  }

  private connect(id: number, address: string): void {
    const { hostname } = new URL(address);
    const venue = Object.values(this.world.exchanges).find(({ hosts }) => hosts.includes(hostname));
    const take = venue?.connect(address, { send: (text: string) => this.sent.push({ id, text }), close: () => {} });
    if (take) this.open.set(id, take);
  }
}

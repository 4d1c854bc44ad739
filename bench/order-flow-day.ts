import { createServer } from "node:http";
import { type CDPSession, chromium, type Page } from "playwright-core";
import { needChromium } from "../scripts/browsers.mjs";
import { type Loopback, listenOnLoopback } from "../standins/loopback";
import { startWorld, type World } from "../standins/world";
import { benchHost } from "./chart-host";
import { heapOf, showWindows } from "./chart-page";
import { type Delivery, playDay, type SocketRequest } from "./day-page";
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
/**
 * The simulated time between two messages of each feed. A message contains everything since the last one, so no trade
 * is missing.
 */
const STEP_MS = 12_000;
/**
 * The shortest interval of the page's timers, in simulated time. With shorter intervals, the benchmark would take an
 * hour. The page stores fewer order books per hour this way, but still reaches the largest allowed number within
 * `FULL_HOURS`.
 */
const LEAST_EVERY_MS = 6000;
/** The simulated time between two painted frames, as if other windows covered the terminal most of the time. */
const FRAME_MS = 60_000;
const HOUR_MS = 3_600_000;
/**
 * After this time, the page's memory must not grow any more, because each list has reached its largest length. The
 * footprint takes longest, because it keeps 500 one-minute candles.
 */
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

/**
 * Simulates the exchanges, the server and the page within minutes, up to the last of `hours`. Calls `tell` at the end
 * of each of these hours.
 */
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
      // Pass the messages as one string, because other values are slow to send to the page.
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

/**
 * Runs in the page. Sends the page's requests to the simulated server. `benchHost` simulates the rest of the main
 * process.
 */
function askWorld(): void {
  const { terminal } = window as unknown as { terminal: Record<string, object> };
  const read = async ({ url }: { url: string }) => {
    // Report no MetaTrader accounts, so that the chart shows the prices of the user's exchange.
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

/** Runs in the page before its own scripts. Stores settings that show all order-flow drawings on the chart. */
function showAll(chart: string): void {
  const byPanel = (settings: object) =>
    JSON.stringify({ state: { byPanel: { [chart]: { enabled: true, ...settings } } }, version: 0 });
  localStorage.setItem("brantel-footprint-v1", byPanel({}));
  localStorage.setItem("brantel-profil-overlay-v1", byPanel({ bereich: "jeTag" }));
  localStorage.setItem("brantel-zones-v1", byPanel({ source: "both" }));
  localStorage.setItem("brantel-liq-blasen-v1", byPanel({}));
  // Give each heatmap another exchange, so that both order books are used.
  const sources = ["binance", "bitget"];
  const { getItem } = Storage.prototype;
  Storage.prototype.getItem = function (key) {
    return (key === "terminal.liqmap.source" && sources.shift()) || getItem.call(this, key);
  };
}

async function heldBy(page: Page, cdp: CDPSession): Promise<Held> {
  await heapOf(page, cdp);
  // Include the memory outside the scripts' own heap, because order books are stored in typed arrays.
  const { usedSize, backingStorageSize } = await cdp.send("Runtime.getHeapUsage");
  const { nodes, jsEventListeners: listeners } = await cdp.send("Memory.getDOMCounters");
  const { timers, sockets } = await page.evaluate(() => window.day.held());
  return { heapMB: (usedSize + backingStorageSize) / 1e6, nodes, listeners, timers, sockets };
}

/** Serves all simulated hosts over plain http, with the host's name in the path. This is faster than https. */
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

/** The simulated exchanges' side of the page's sockets. */
class WorldSockets {
  private readonly open = new Map<number, (text: string | undefined) => void>();
  private sent: Delivery[] = [];

  constructor(private readonly world: World) {}

  /** Returns all messages since the last call. */
  async collect(): Promise<Delivery[]> {
    // Wait a moment, so that the world's timers which are now due can send their messages first.
    await new Promise((resolve) => setTimeout(resolve, 1));
    return this.sent.splice(0);
  }

  take(wishes: readonly SocketRequest[]): void {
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

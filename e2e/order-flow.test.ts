import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

const panel = (component: string, at: number) => ({
  id: component,
  component,
  title: "",
  x: 480 * at,
  y: 0,
  width: 470,
  height: 700,
  z: at + 1,
});
const storageWith = (components: readonly string[], symbol = "BTCUSD") => ({
  ...KNOWS_TERMINAL,
  "brantel-symbol-groups-v1": { state: { groupSymbols: { blue: symbol } }, version: 0 },
  "brantel-terminal-workspace-v1": {
    state: { currentConfig: { panelMode: "float", floatModel: { panels: components.map(panel), nextZ: 9 } } },
    version: 2,
  },
});

test("the ladder shows an order book only while the exchange sends one, and recovers by itself", async () => {
  const terminal = await launch({ storage: storageWith(["dom"]) });
  const { page, world } = terminal;
  const { bitget } = world.exchanges;
  // The ladder uses the linked exchange, even though a MetaTrader account is the active one.
  const live = page.getByText("Bitget · Futures");
  await live.waitFor();
  await page.getByText("Δ 0.1").waitFor();

  // The mouse wheel makes the price steps larger in the middle of the ladder, and scrolls the ladder at its edges.
  const ladder = page.getByRole("img", { name: "Orderbuch BTCUSD" });
  const { x, y, width } = (await ladder.boundingBox()) ?? { x: 0, y: 0, width: 0 };
  await page.mouse.move(x + width / 2, y + 100);
  await page.mouse.wheel(0, 100);
  await page.getByText("Δ 0.2").waitFor();
  const centre = page.getByRole("button", { name: "Auf Spread zentrieren" });
  await page.mouse.move(x + 10, y + 100);
  for (let turn = 0; turn < 8; turn++) await page.mouse.wheel(0, 100);
  await expect.poll(() => centre.count()).toBe(2);
  await centre.last().click();
  await expect.poll(() => centre.count()).toBe(1);

  bitget.sockets.silent = true;
  await page.getByText(/^Kurse eingefroren · \d+ s$/).waitFor();
  expect(await live.count()).toBe(0);
  await terminal.setClock(world.clock.now() + 60_000);
  await page.getByText("Lade Orderbuch").waitFor();
  bitget.sockets.silent = false;
  bitget.dropSockets();
  await live.waitFor();
});

test("the panels show liquidations and the server's estimates, and say when the server fails", async () => {
  const { page, world } = await launch({ storage: storageWith(["liquidationHeatmap", "marketWeather"]) });
  const zones = page.getByRole("img", { name: "Liquidationszonen BTC" });
  await zones.waitFor();
  await page.getByText(/^Aktiv: Long-Zonen \$[\d.]+M/).waitFor();
  world.server.fail("/api/public/daten/liquidationszonen", { status: 503 });
  await page.getByRole("button", { name: "Nahbereich" }).click();
  await page.getByText("Server nicht erreichbar").waitFor();
  world.server.fail("/api/public/daten/liquidationszonen", { status: 404, body: { ok: false } });
  await page.getByRole("button", { name: "Nahbereich" }).click();
  await page.getByText("Für BTC liegen noch nicht genug Stunden").waitFor();

  await page.getByRole("radio", { name: "Liste" }).click();
  await page
    .getByRole("row", { name: /-USDT (Long|Short) liq\./ })
    .first()
    .waitFor();

  // After an error, the panel keeps the last figures and says so. It also requests the patterns again.
  await page.getByRole("heading", { name: "ETH" }).waitFor();
  world.server.fail("/api/markt-wetter", { status: 503 });
  const patternsAsked = () => world.server.requests.get("GET /api/market/formationen") ?? 0;
  const askedBefore = patternsAsked();
  await page.getByRole("button", { name: "Aktualisieren" }).click();
  await expect.poll(patternsAsked).toBeGreaterThanOrEqual(askedBefore + 3);
  await page.getByText("es wird die letzte bekannte Lage angezeigt").waitFor();
  await page.getByRole("heading", { name: "ETH" }).waitFor();
});

test("the panels say so if a market has no order book", async () => {
  const { page } = await launch({ storage: storageWith(["dom", "liquidationHeatmap"], "EURUSD") });
  await page.getByText("Kein Orderbuch für dieses Symbol").waitFor();
  await page.getByText("Für EURUSD nicht verfügbar").waitFor();
});

test("a chart reports a large order that is withdrawn before the price reaches it", async () => {
  const zones = { byPanel: { chart: { enabled: true, buch: "spot", minNotionalUsd: 1e8 } } };
  const storage = { ...storageWith(["chart"]), "brantel-zones-v1": { state: zones, version: 0 } };
  const terminal = await launch({ storage });
  const { page, world } = terminal;
  const walls = world.market.wallsOf("BTCUSD");
  const price = (world.market.quote("BTCUSD")?.bid ?? 0) * 0.97;
  walls.place({ side: "bid", price, size: 20_000, from: 0, until: Number.POSITIVE_INFINITY, end: "pulled" });
  // The chart may have loaded its order book before the large order was placed. So load the page again.
  const { binance } = world.exchanges;
  binance.fail("/api/v3/depth", { status: 500 });
  await page.reload();
  const waiting = page.getByText("Warte auf Orderbuch-/Liquidations-Daten");
  await waiting.waitFor();
  binance.mend("/api/v3/depth");
  await waiting.waitFor({ state: "detached" });
  // Withdraw the order only after all clocks were moved. On a busy computer, the page's clock is moved seconds later.
  await terminal.setClock(world.clock.now() + 125_000);
  walls.pull(world.clock.now());
  await page.getByText(/^Kaufwand .* weggezogen: \$.* → \$/).waitFor();
});

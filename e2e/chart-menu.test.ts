import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { openExchangeDesk } from "./exchange-desk";
import { launch } from "./harness";

const SETTINGS = "brantel-terminal-settings-v1";
const GROUPS = "brantel-symbol-groups-v1";
const settings = (more: object) => ({
  ...KNOWS_TERMINAL,
  [SETTINGS]: { state: { ...KNOWS_TERMINAL[SETTINGS].state, magnetModus: "aus", ...more }, version: 0 },
});

/** Opens the menu at this share of a chart's height, and clicks an item. Returns the text of the item. */
async function choose(page: Page, symbol: string, height: number, item: RegExp): Promise<string> {
  const box = await page.locator(`[data-tagebuch-symbol="${symbol}"]`).first().boundingBox();
  if (!box) throw new Error("There is no chart");
  const entry = page.getByRole("menuitem", { name: item });
  // Try again until the chart has prices. Before that, the menu doesn't have this item.
  await expect
    .poll(async () => {
      await page.mouse.click(box.x + box.width * 0.35, box.y + box.height * height, { button: "right" });
      return entry.isVisible();
    })
    .toBe(true);
  const text = await entry.innerText();
  await entry.click();
  return text;
}

test.each([
  ["de", /^Alert bei/, "XAUUSD — Preis-Alert | Preis hat {} nach oben gekreuzt", "nach unten gekreuzt"],
  ["en", /^Set alert at/, "XAUUSD — price alert | Price crossed above {}", "crossed below"],
])(
  "each alert from the menu shows one desktop notification, even if it was dragged (%s)",
  async (locale, item, up, down) => {
    const { page, shell, world } = await launch({ storage: settings({ locale }) });
    await page.locator('[data-price-line^="pos-entry"]').first().waitFor();
    world.market.halt("XAUUSD", true);
    const price = world.market.quote("XAUUSD")?.bid ?? 0;
    await page.evaluate(() => {
      const state = { shown: [] as string[], bid: 0 };
      Object.assign(window, { state });
      const Real = Notification;
      window.Notification = class extends Real {
        constructor(title: string, options?: NotificationOptions) {
          super(title, options);
          state.shown.push(`${title} | ${options?.body}`);
        }
      };
      window.terminal?.bridge.onTick(({ symbol, bid }) => {
        if (symbol === "XAUUSD") state.bid = bid;
      });
    });
    const inPage = () => page.evaluate(() => (window as unknown as { state: { shown: string[]; bid: number } }).state);

    const low = Number(/[\d.]+/.exec(await choose(page, "XAUUSD", 0.3, item))?.[0]);
    const added = page.locator('[data-price-line^="alert-"]').filter({ hasText: `▼ ${low.toFixed(2)}` });
    const pill = page.locator(`[data-price-line="${await added.getAttribute("data-price-line")}"]`);
    // Drag the alert to the other side of the market price.
    const chart = await page.locator('[data-tagebuch-symbol="XAUUSD"]').first().boundingBox();
    const grip = await pill.boundingBox();
    if (!chart || !grip) throw new Error("There is nothing to drag");
    await page.mouse.move(grip.x + 10, grip.y + 10);
    await page.mouse.down();
    await page.mouse.move(grip.x + 10, chart.y + 14, { steps: 5 });
    await page.mouse.up();
    await pill.filter({ hasText: "▲" }).waitFor();
    const level = Number(/[\d.]{4,}/.exec(await pill.innerText())?.[0]);
    expect(level).toBeGreaterThan(price);
    await choose(page, "XAUUSD", 0.3, item);

    await shell.closeWindow();
    expect(await shell.windows()).toMatchObject([{ isVisible: false }]);
    world.market.halt("XAUUSD", false);
    const goTo = async (target: number) => {
      const by = target - (world.market.quote("XAUUSD")?.bid ?? 0);
      world.market.move("XAUUSD", by);
      await expect.poll(async () => Math.abs((await inPage()).bid - target)).toBeLessThan(3);
    };
    const between = (level + low) / 2;
    for (const target of [between, level + 5, between, level + 5, low - 5]) await goTo(target);
    await expect
      .poll(async () => (await inPage()).shown)
      .toEqual([expect.stringContaining(up.replace("{}", level.toFixed(2))), expect.stringContaining(down)]);
  },
);

test("each order from the menu starts at the price that was clicked", async () => {
  const { page, pill, world } = await openExchangeDesk(["bitget"]);
  world.market.halt("BTCUSD", true);
  await page
    .getByRole("button", { name: /Bitget/ })
    .first()
    .click();
  for (const [item, words] of [
    [/^Kauf-Order/, "Kauf"],
    [/^Verkauf-Order/, "Verkauf"],
    [/^Position hier schliessen/, "Schliessen"],
  ] as const) {
    const price = Number(/[\d.]+/.exec(await choose(page, "BTCUSD", 0.4, item))?.[0]);
    const draft = pill("futures-draft").filter({ hasText: words });
    // The exchange has no prices in cents, so the order's price is rounded.
    const distance = async () =>
      Math.abs(Number(/[\d']+\.?\d*/.exec(await draft.innerText())?.[0].replaceAll("'", "")) - price);
    await expect.poll(distance).toBeLessThan(0.06);
  }
});

test("new chart settings are visible at once, disappear with a cancel, and stay when they are applied", async () => {
  const terminal = await launch();
  const dialog = () => terminal.page.getByRole("dialog", { name: "Chart-Einstellungen" });
  const open = () => choose(terminal.page, "XAUUSD", 0.4, /^Chart-Einstellungen/);
  const isCyan = () => terminal.page.locator('[data-tagebuch-symbol="XAUUSD"]').first().evaluate(hasCyanCandles);
  await open();
  await dialog().getByLabel("Kerze steigend").fill("#00ffff");
  await expect.poll(isCyan).toBe(true);
  await terminal.page.keyboard.press("Escape");
  await expect.poll(isCyan).toBe(false);

  await open();
  await dialog().getByLabel("Kerze steigend").fill("#00ffff");
  const titleBox = () => dialog().getByText("Chart-Einstellungen").boundingBox();
  const before = await titleBox();
  if (!before) throw new Error("The dialog isn't on the screen");
  await terminal.page.mouse.move(before.x + 5, before.y + 5);
  await terminal.page.mouse.down();
  await terminal.page.mouse.move(before.x - 145, before.y + 5, { steps: 5 });
  await terminal.page.mouse.up();
  await dialog().getByRole("button", { name: "Übernehmen" }).click();
  await dialog().waitFor({ state: "detached" });

  await terminal.restart();
  await expect.poll(isCyan).toBe(true);
  await open();
  expect((await titleBox())?.x).toBeCloseTo(before.x - 150, -1);
  await dialog().getByRole("button", { name: "Zurücksetzen" }).click();
  await dialog().getByRole("button", { name: "Übernehmen" }).click();
  await expect.poll(isCyan).toBe(false);
});

/** Runs in the page. Checks the first canvas of the chart, which contains the candles. */
function hasCyanCandles(chart: Element): boolean {
  const canvas = chart.querySelector("canvas");
  const data = canvas?.getContext("2d")?.getImageData(0, 0, canvas.width, canvas.height).data ?? [];
  for (let at = 0; at < data.length; at += 4)
    if (data[at] === 0 && data[at + 1] === 255 && data[at + 2] === 255) return true;
  return false;
}

test("an alert for a coin that costs a thousandth of a cent is set at the pointer's price", async () => {
  const storage = { ...settings({}), [GROUPS]: { state: { groupSymbols: { blue: "PEPEUSD" } }, version: 0 } };
  const { page, world } = await launch({ storage });
  const text = await choose(page, "PEPEUSD", 0.4, /^Alert bei/);
  const price = world.market.quote("PEPEUSD")?.last ?? 0;
  expect(Number(/[\d.]+/.exec(text)?.[0]) / price).toBeCloseTo(1, 0);
  await page.locator('[data-price-line^="alert-"]').filter({ visible: true }).waitFor();
});

const FRAMES = { M5: 300, M15: 900, H1: 3600, H4: 14_400 };
/** How many seconds the clock of the account's bars is ahead of UTC. */
const AHEAD = 3 * 3600;

test("the crosshair shows the same time in four charts with different timeframes", async () => {
  const codes = Object.keys(FRAMES) as (keyof typeof FRAMES)[];
  const groups = { panelGroups: Object.fromEntries(codes.map((code) => [`chart-${code}`, "none"])) };
  const { page, world } = await launch({ storage: { ...settings({}), [GROUPS]: { state: groups, version: 0 } } });
  await page.setViewportSize({ width: 1920, height: 1000 });
  await page.getByText("Kurse werden aktualisiert").first().waitFor();
  const leaf = (code: string) => ({
    type: "leaf",
    data: { id: code, views: [`chart-${code}`], activeView: `chart-${code}` },
    size: 480,
  });
  const panel = (code: string) => ({
    id: `chart-${code}`,
    contentComponent: "chart",
    title: code,
    params: { symbol: "XAUUSD", timeframe: code },
  });
  const dockModel = {
    grid: {
      root: { type: "branch", data: codes.map(leaf), size: 900 },
      width: 1920,
      height: 900,
      orientation: "HORIZONTAL",
    },
    panels: Object.fromEntries(codes.map((code) => [`chart-${code}`, panel(code)])),
    activeGroup: "M5",
  };
  await page.evaluate((detail) => dispatchEvent(new CustomEvent("brantel:load-layout", { detail })), { dockModel });
  await expect.poll(() => page.getByText("Kurse werden aktualisiert").count()).toBeGreaterThanOrEqual(5);
  world.market.halt("XAUUSD", true);
  await page.evaluate(() => {
    addEventListener("brantel:crosshair", (event) =>
      Object.assign(window, { told: (event as CustomEvent).detail.time }),
    );
  });
  const told = () => page.evaluate(() => (window as unknown as { told: number | null }).told);
  const charts = await page.locator('[data-tagebuch-symbol="XAUUSD"]').all();
  const pointAt = async (chart: number, x: number) => {
    const box = await charts[chart]?.boundingBox();
    await page.mouse.move((box?.x ?? 0) + x, (box?.y ?? 0) + 160);
    return told();
  };

  const moment = (await pointAt(0, 170)) ?? 0;
  const crosshairs = () => Promise.all(charts.map((chart) => chart.evaluate(crosshairX)));
  await expect.poll(async () => (await crosshairs()).includes(null)).toBe(false);
  const places = await crosshairs();
  for (const [at, code] of codes.entries()) {
    const time = await pointAt(at, places[at] ?? -1);
    expect(time, code).toBe(Math.floor((moment + AHEAD) / FRAMES[code]) * FRAMES[code] - AHEAD);
  }
  await page.mouse.move(900, 5);
  expect(await told()).toBeNull();
  await expect.poll(crosshairs).toEqual([null, null, null, null]);
});

/** Runs in the page. Returns where the crosshair's vertical line is on the chart's second canvas, or null. */
function crosshairX(chart: Element): number | null {
  const canvas = chart.querySelectorAll("canvas")[1];
  const context = canvas?.getContext("2d");
  if (!canvas || !context) return null;
  const { width, height } = canvas;
  const { data } = context.getImageData(0, 0, width, height);
  for (let x = 0; x < width; x++) {
    let inked = 0;
    for (let y = 0; y < height; y++) if (data[4 * (y * width + x) + 3]) inked++;
    if (inked > height / 3) return x;
  }
  return null;
}

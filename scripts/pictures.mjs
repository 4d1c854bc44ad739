// `node scripts/pictures.mjs FOLDER [WORD…]`: saves pictures of all layouts and panels, and of the main dialogs and
// menus, in several sizes, light and dark, and in all languages. Words select pictures by their names, for example
// `connect 1024x600 light`.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { chromium } from "playwright-core";
import { needChromium } from "./browsers.mjs";
import { build, ROOT } from "./build.mjs";
import { startShell } from "./shell.mjs";

const SIZES = [
  [1024, 600],
  [1480, 900],
  [2560, 1440],
];
const LANGUAGES = readdirSync(join(ROOT, "page/texts")).flatMap((file) => /^(\w+)\.json$/.exec(file)?.[1] ?? []);
const THEMES = ["dark", "light"];
const TEXT_SIZES = ["compact", "xxl"];

/** @type {Record<string, string>} The menu command that shows each layout or panel. */
const LAYOUTS = {
  beginner: "layout.reset.beginner",
  daytrader: "layout.reset.daytrader",
  scalper: "layout.reset.scalper",
  multimon: "layout.reset.multimon",
  analyse: "layout.reset.analyse",
  positions: "panels.togglePositions",
  pending: "panels.togglePending",
  history: "panels.toggleHistory",
  account: "panels.toggleAccount",
  calendar: "panels.toggleCalendar",
  news: "panels.toggleNews",
  whale: "panels.toggleWhale",
  coach: "panels.toggleCoach",
  forecast: "panels.toggleAi",
  journal: "panels.toggleTagebuch",
  protocol: "panels.toggleProtokoll",
  heatmap: "panels.toggleLiquidityHeatmap",
  ladder: "panels.toggleDom",
  liquidations: "panels.toggleLiquidationHeatmap",
  weather: "panels.toggleMarketWeather",
  footprint: "panels.toggleFootprint",
  profile: "panels.toggleProfil",
  zones: "panels.toggleVolumeProfile",
  compass: "panels.toggleMarktkompass",
};
const DIALOGS = {
  settings: "settings.open",
  connect: "broker.connect",
  manage: "broker.manage",
  closeall: "trade.closeAll",
  bridge: "bridge.status",
  layouts: "workspace.save",
  saved: "workspace.manage",
  selftest: "help.selftest",
  tour: "help.tour",
};
/** @typedef {import("playwright-core").Page} Page */
/** @typedef {(key: string) => string} Lookup */
/**
 * @type {Record<string, (page: Page, t: Lookup) => Promise<void>>} How to open each menu in the layout for beginners.
 */
const MENUS = {
  symbols: async (page) => {
    await page.evaluate(() => dispatchEvent(new Event("brantel:open-symbol-manager")));
    await page.waitForTimeout(700);
  },
  indicators: async (page) => {
    await page.evaluate(() => dispatchEvent(new Event("brantel:open-indicator-picker")));
    await page.waitForTimeout(700);
  },
  risk: async (page, t) => {
    await ticketButton(page, t("trade.modeRisk")).click();
    // The stop line may still be shown from the previous picture. In this case, there is no button to show the line.
    const show = ticketButton(page, t("trade.risk2.showSl"));
    if (await show.isVisible()) await show.click();
    await page.waitForTimeout(700);
  },
  classic: (page, t) => ticketButton(page, t("trade.modeClassic")).click(),
  chartmenu: (page) => rightClick(page.locator("[data-tagebuch-symbol]")),
  rowmenu: async (page) => {
    await page.getByRole("tab", { name: "Watchlist" }).click();
    await rightClick(page.locator("tr[data-index] [data-symbol]").nth(1));
  },
  chartlook: async (page) => {
    await rightClick(page.locator("[data-tagebuch-symbol]"));
    await page.getByRole("menuitem").last().click();
  },
};

const [target, ...words] = process.argv.slice(2);
if (!target) throw new Error("Where shall the pictures go?");
const kinds = [
  Object.keys({ ...LAYOUTS, ...DIALOGS, ...MENUS }),
  SIZES.map((size) => size.join("x")),
  THEMES,
  TEXT_SIZES,
  LANGUAGES,
];
const unknown = words.filter((word) => !kinds.flat().includes(word));
if (unknown.length > 0) throw new Error(`No picture '${unknown.join("', '")}'. There are: ${kinds.flat().join(", ")}`);
const folder = resolve(target);
mkdirSync(folder, { recursive: true });
const isWanted = (/** @type {string} */ name) => {
  const parts = name.split("-");
  return kinds.every((kind) => {
    const chosen = words.filter((word) => kind.includes(word));
    return chosen.length === 0 || chosen.some((word) => parts.includes(word));
  });
};

await build();
for (const language of LANGUAGES) await takePictures(language);

/** @param {string} language */
async function takePictures(language) {
  const names = allNames(language).filter(({ name }) => isWanted(name));
  if (names.length === 0) return;
  const home = mkdtempSync(join(tmpdir(), "kestrova-pictures-"));
  const world = await createRequire(import.meta.url)("../out/standins/world.cjs").startWorld({
    folder: join(home, "world"),
    seed: 1,
    alwaysOpen: true,
  });
  // Plan an event, because its countdown makes the toolbar as full as it can be.
  world.server.calendar.plan({ title: "Core CPI m/m", at: world.clock.now() + 25 * 60_000 });
  const t = textsOf(language);
  const storage = { "brantel-terminal-settings-v1": { state: { hasSeenTour: true, locale: language }, version: 0 } };
  const { shell, ended } = startShell(
    { chromium: needChromium(), headless: true, debugPort: true, storage },
    { env: { ...process.env, ...world.env, BRANTEL_USERDATA: join(home, "terminal") } },
  );
  try {
    const browser = await chromium.connectOverCDP(await shell.debugAddress());
    const page = browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error("The program shows no window");
    await page.getByRole("tab").first().waitFor();
    // The order ticket asks for an account, so choose one. Then wait until the accounts' figures arrive.
    await page
      .locator("main")
      .getByRole("button", { name: /Nordwind/ })
      .last()
      .click();
    await page.waitForTimeout(6000);
    let layout = "";
    for (const { name, command, open, isDialog, width, height, theme, text } of names) {
      await page.setViewportSize({ width, height });
      await shell.clickMenu(`theme.${theme}`);
      await shell.clickMenu(`density.${text}`);
      if (isDialog || layout !== `${command} ${width}`) {
        await shell.clickMenu(command);
        await page.waitForTimeout(isDialog ? 700 : 1500);
        await open?.(page, t);
      }
      layout = isDialog ? layout : `${command} ${width}`;
      // Move the pointer to a place where nothing reacts to it.
      await page.mouse.move(width - 1, 0);
      await page.waitForTimeout(250);
      await page.screenshot({ path: join(folder, `${name}.png`) });
      if (isDialog) await closeDialog(page);
    }
    await browser.close();
  } finally {
    await shell.quit().catch(() => {});
    await ended;
    await world.stop();
    rmSync(home, { recursive: true, force: true, maxRetries: 3 });
  }
}

/**
 * @param {string} language
 * @returns {Lookup}
 */
function textsOf(language) {
  const texts = JSON.parse(readFileSync(join(ROOT, "page", "texts", `${language}.json`), "utf8"));
  return (key) => key.split(".").reduce((part, name) => part[name], texts);
}

/**
 * @param {Page} page
 * @param {string} name
 */
function ticketButton(page, name) {
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  return ticket.getByRole("button", { name, exact: true }).or(ticket.getByRole("radio", { name, exact: true }));
}

/** @param {import("playwright-core").Locator} place */
async function rightClick(place) {
  const page = place.page();
  // A chart has no context menu until it has prices, so try several times.
  for (let tries = 0; tries < 20 && !(await page.getByRole("menu").isVisible()); tries++) {
    const box = await place.first().boundingBox();
    // Click to the left of the newest candles, because no buttons cover the chart there.
    if (box) await page.mouse.click(box.x + box.width * 0.4, box.y + box.height * 0.3, { button: "right" });
    await page.waitForTimeout(300);
  }
}

/** @param {Page} page */
async function closeDialog(page) {
  await page.keyboard.press("Escape");
  // Some dialogs don't close with Escape. The first button in their header closes them.
  const dialog = page.getByRole("dialog");
  if (await dialog.count())
    await dialog
      .locator("header button")
      .first()
      .click({ timeout: 2000 })
      .catch(() => {});
}

/** @param {string} language */
function allNames(language) {
  const views = [
    ...Object.entries(LAYOUTS).map(([view, command]) => ({ view, command, open: undefined, isDialog: false })),
    ...Object.entries(DIALOGS).map(([view, command]) => ({ view, command, open: undefined, isDialog: true })),
    ...Object.entries(MENUS).map(([view, open]) => ({ view, command: LAYOUTS.beginner ?? "", open, isDialog: true })),
  ];
  return views.flatMap(({ view, command, open, isDialog }) =>
    SIZES.flatMap(([width = 0, height = 0]) =>
      TEXT_SIZES.flatMap((text) =>
        THEMES.map((theme) => {
          const name = [view, `${width}x${height}`, text, theme, language].join("-");
          return { name, command, open, isDialog, width, height, theme, text };
        }),
      ),
    ),
  );
}

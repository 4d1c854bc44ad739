import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";

const EVERYWHERE = ["chart", "footprint", "watchlist", "trade", "ai", "volumeProfile"];
/** Each symbol's name at the account, its market, the decimals of its prices, and more panels that show its prices. */
const SYMBOLS: readonly (readonly [name: string, market: string, digits: number, more: readonly string[]])[] = [
  ["EURUSD", "EURUSD", 5, ["positions", "history", "pending"]],
  ["XAGUSD", "XAGUSD", 3, []],
  ["JP225", "JP225", 0, []],
  ["PEPEUSD", "PEPEUSD", 9, ["profil", "liquidationHeatmap"]],
  ["BTCUSD.m", "BTCUSD", 1, ["history", "profil", "dom", "liquidityHeatmap", "liquidationHeatmap"]],
];

/** All panels in the terminal's table of panels. */
const PANEL_IDS = [...readFileSync("page/frame/panels.ts", "utf8").matchAll(/^ {2}(\w+): \{$/gm)].map(
  ([, id]) => id ?? "",
);

const [WIDTH, HEIGHT, COLUMNS] = [480, 420, 6];
const placed = PANEL_IDS.map((component, at) => ({
  id: component,
  component,
  title: component,
  x: WIDTH * (at % COLUMNS),
  y: HEIGHT * Math.floor(at / COLUMNS),
  width: WIDTH,
  height: HEIGHT,
  z: at + 1,
}));
const stored = (state: object, version = 0) => ({ state, version });
const EVERY_PANEL = {
  ...KNOWS_TERMINAL,
  "brantel-favorites-v1": stored({ symbols: SYMBOLS.map(([name]) => name) }),
  "brantel-symbol-groups-v1": stored({
    groupSymbols: { blue: "EURUSD" },
    panelGroups: Object.fromEntries(PANEL_IDS.map((id) => [id, "blue"])),
  }),
  "brantel-terminal-workspace-v1": stored(
    { currentConfig: { panelMode: "float", floatModel: { panels: placed, nextZ: placed.length + 1 } } },
    2,
  ),
};

test("every panel shows a market's prices with the correct number of decimals", async () => {
  const terminal = await launch({ storage: EVERY_PANEL, connected: 3 });
  const { page, world } = terminal;
  await page.setViewportSize({ width: WIDTH * COLUMNS, height: HEIGHT * Math.ceil(placed.length / COLUMNS) + 60 });
  await terminal.usable();
  // Most prices are drawn on canvases, so record all texts that are drawn.
  await page.evaluate(() => {
    const { prototype } = CanvasRenderingContext2D;
    const write = prototype.fillText;
    const painted: [panel: string, text: string][] = [];
    Object.assign(window, { painted });
    prototype.fillText = function (text, ...place) {
      painted.push([this.canvas.closest("[data-tour]")?.getAttribute("data-tour") ?? "", text]);
      write.call(this, text, ...place);
    };
  });
  for (const [name, market, digits, more] of SYMBOLS) {
    await page.locator(`[data-symbol="${name}"]`).click();
    await page.locator(`[data-tagebuch-symbol="${name}"]`).first().waitFor();
    const wanted = [...EVERYWHERE, ...more];
    const shown = new Set<string>();
    await expect
      .poll(
        async () => {
          const price = world.market.quote(market)?.bid ?? 0;
          const faults: string[] = [];
          for (const [panel, text] of await page.evaluate(textsOnScreen))
            for (const [number, decimals = ""] of text.matchAll(NUMBER)) {
              if (Math.abs(Number(number) / price - 1) > 0.03) continue;
              shown.add(panel);
              if (decimals.length !== digits) faults.push(`${panel}: ${text}`);
            }
          return { name, missing: wanted.filter((panel) => !shown.has(panel)), faults };
        },
        { interval: 1000 },
      )
      .toEqual({ name, missing: [], faults: [] });
  }
});

/** Matches numbers, but no part of a word, a time, a date or a percentage. */
const NUMBER = /(?<![\w.:,'’-])\d+(?:\.(\d+))?(?![\w.:,'’]|\s?%)/g;

type Written = [panel: string, text: string];

/** Runs in the page. Returns all texts on the screen, and the texts that were drawn on canvases since the last call. */
function textsOnScreen(): Written[] {
  const { painted } = window as unknown as { painted: Written[] };
  const found = painted.splice(0);
  const texts = document.createTreeWalker(document.querySelector("main") as Element, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode())
    found.push([node.parentElement?.closest("[data-tour]")?.getAttribute("data-tour") ?? "", node.textContent ?? ""]);
  return found;
}

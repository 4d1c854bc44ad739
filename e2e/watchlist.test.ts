import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { type Terminal as MetaTrader, TERMINALS } from "../standins/bridge/terminals";
import { launch } from "./harness";
import type { Terminal } from "./terminal";

const knowing = (...symbols: string[]) => ({
  ...KNOWS_TERMINAL,
  "brantel-favorites-v1": { state: { symbols }, version: 0 },
});
const rowOf = ({ page }: Terminal, symbol: string) => page.getByRole("row", { name: new RegExp(`^${symbol}`) });
const bidOf = async (terminal: Terminal, symbol: string) =>
  Number((await rowOf(terminal, symbol).getByRole("gridcell").nth(1).textContent())?.replaceAll(",", ""));
/** Returns the symbols that the user has chosen, in their order. */
const order = ({ page }: Terminal) =>
  page
    .getByRole("row")
    .filter({ has: page.getByRole("button", { name: "Aus Favoriten entfernen" }) })
    .locator("b")
    .allTextContents();

test("the watchlist shows live prices, and its symbols can be sorted, moved, removed and added", async () => {
  const terminal = await launch({ storage: knowing("XAUUSD", "EURUSD", "US30") });
  const { page, world } = terminal;
  const grid = page.getByRole("grid", { name: "Watchlist" });
  await expect.poll(() => bidOf(terminal, "EURUSD")).toBeGreaterThan(0);
  const before = await bidOf(terminal, "EURUSD");
  world.market.move("EURUSD", 0.05);
  await expect.poll(() => bidOf(terminal, "EURUSD")).toBeGreaterThan(before + 0.04);
  await expect.poll(() => rowOf(terminal, "EURUSD").textContent()).toMatch(/[+−]\d+\.\d\d%/);

  await rowOf(terminal, "EURUSD").click();
  await page.locator('[data-tagebuch-symbol="EURUSD"]').waitFor();

  const [from, to] = [await rowOf(terminal, "XAUUSD").boundingBox(), await rowOf(terminal, "US30").boundingBox()];
  if (!from || !to) throw new Error("The rows aren't on the screen");
  await page.mouse.move(from.x + 20, from.y + 10);
  await page.mouse.down();
  await page.mouse.move(to.x + 20, to.y + to.height - 3, { steps: 5 });
  await page.mouse.up();
  await expect.poll(() => order(terminal)).toEqual(["EURUSD", "US30", "XAUUSD"]);
  // The drag doesn't count as a click.
  expect(await page.locator('[data-tagebuch-symbol="EURUSD"]').count()).toBe(1);

  const header = grid.getByRole("button", { name: "Symbol" });
  await header.click();
  await header.click();
  await expect.poll(() => order(terminal)).toEqual(["XAUUSD", "US30", "EURUSD"]);
  await header.click();
  await rowOf(terminal, "US30").click();
  await page.keyboard.press("Delete");
  await expect.poll(() => order(terminal)).toEqual(["EURUSD", "XAUUSD"]);

  await page.getByRole("tabpanel", { name: "Watchlist" }).getByRole("button", { name: "Symbole" }).click();
  const manager = page.getByRole("dialog");
  await manager.getByRole("textbox").fill("GBPUSD");
  await manager.getByRole("button", { name: "Zu Favoriten" }).first().click();
  await page.keyboard.press("Escape");
  await expect.poll(() => order(terminal)).toEqual(["EURUSD", "XAUUSD", "GBPUSD"]);
  await expect.poll(() => bidOf(terminal, "GBPUSD")).toBeGreaterThan(0);
  await terminal.restart();
  await expect.poll(() => order(terminal)).toEqual(["EURUSD", "XAUUSD", "GBPUSD"]);
});

test("beside a long account name, the symbol and the direction of the AI trader's position stay visible", async () => {
  const [first] = TERMINALS as [MetaTrader];
  const name = "Internationale Handelsgesellschaft für Devisen und Rohstoffe";
  const terminals = [{ ...first, name, symbols: { suffix: ".cash" } }];
  const terminal = await launch({ terminals, storage: knowing("XAUUSD.cash") });
  const { page, shell } = terminal;
  await terminal.usable();
  await page.getByText("Frei", { exact: true }).click();
  await shell.clickMenu("panels.toggleWatchlist");
  const list = page.getByRole("region", { name: "Watchlist", exact: true });
  await list.evaluate((frame: HTMLElement) => Object.assign(frame.style, { width: "420px" }));
  const row = rowOf(terminal, "XAUUSD.cash");
  await row.getByText(name).waitFor();
  for (const text of [row.locator("b"), row.getByText(/^KI/)])
    await expect.poll(() => text.evaluate((part) => part.scrollWidth <= part.clientWidth)).toBe(true);
});

test("a click on a symbol opens it with the account or exchange that trades it", async () => {
  const terminal = await launch({ connected: 0, exchanges: ["bitget"], storage: knowing("EURUSD", "SOLUSD") });
  const { page } = terminal;
  for (const symbol of ["EURUSD", "SOLUSD"]) await expect.poll(() => bidOf(terminal, symbol)).toBeGreaterThan(0);
  await rowOf(terminal, "SOLUSD").click();
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await page.locator('[data-tagebuch-symbol="SOLUSD"]').waitFor();
  await ticket.getByText("Bitget").first().waitFor();
  await rowOf(terminal, "EURUSD").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Im Trade-Panel öffnen" }).click();
  await page.locator('[data-tagebuch-symbol="EURUSD"]').waitFor();
  await ticket
    .getByText(/Büro-PC/)
    .first()
    .waitFor();
});

test("a long watchlist that was scrolled keeps its place when the panel below it is closed", async () => {
  const symbols = Array.from({ length: 80 }, (_, index) => `SH${1001 + index}.X`);
  const terminal = await launch({ storage: knowing(...symbols) });
  const { page } = terminal;
  await rowOf(terminal, "SH1001.X").click();
  await page.keyboard.press("End");
  const last = rowOf(terminal, "SH1080.X");
  const bottom = async () => {
    const place = await last.boundingBox();
    return place ? place.y + place.height : Number.POSITIVE_INFINITY;
  };
  const before = await bottom();
  await page.getByLabel("Trade-Panel schliessen").click();
  await page.getByRole("tabpanel", { name: "Trade-Panel" }).waitFor({ state: "detached" });
  const windowHeight = await page.evaluate(() => innerHeight);
  await expect.poll(bottom).toBeLessThan(windowHeight);
  expect(await bottom()).toBeGreaterThan(before);
});

import { rmSync } from "node:fs";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";
import { signIn } from "./sign-in";
import type { Terminal } from "./terminal";

const LINE = {
  id: "dw-1-1",
  type: "horizontal",
  panelId: "chart-main",
  symbol: "XAUUSD",
  color: "#f4ba34",
  createdAt: 1,
};
const DRAWINGS = { state: { drawings: [{ ...LINE, points: [{ time: 1, price: 2_900 }] }] }, version: 2 };

test("a user's work appears on a new computer, and no other user sees it, although the server sends no ids", async () => {
  const terminal = await launch({
    storage: { ...KNOWS_TERMINAL, "brantel-drawings-v2": DRAWINGS },
    past: (world) => {
      world.server.sessionFields = ["email"];
    },
  });
  const { server } = terminal.world;
  const [demo, anna] = ["demo", "anna"].map((name) => server.users.all.find(({ email }) => email.startsWith(name)));
  const copyOf = (user: typeof demo, name: string) => () =>
    JSON.stringify(user?.workspaces.find((workspace) => workspace.name === name)?.config);

  await star(terminal, "NATGAS");
  await terminal.shell.clickMenu("theme.light");
  await terminal.shell.clickMenu("layout.reset.scalper");
  await expect.poll(copyOf(demo, "__drawings")).toContain(LINE.id);
  await expect.poll(copyOf(demo, "__favorites")).toContain("NATGAS");
  await expect.poll(copyOf(demo, "__einstellungen")).toContain(String.raw`\"theme\":\"light\"`);
  await expect.poll(copyOf(demo, "__autosave")).toContain("NAS100");
  await terminal.quit();

  rmSync(terminal.dataFolder, { recursive: true });
  server.fail("GET /api/workspaces", { status: 500 });
  await terminal.start(KNOWS_TERMINAL);
  await star(terminal, "UKOIL");
  server.mend();
  const hasWorkOfDemo = async () => {
    await expect
      .poll(() => stateOf(terminal))
      .toEqual({ theme: "light", drawings: 1, panels: ["Chart", "Trade-Panel"] });
    await expect.poll(() => favourites(terminal)).toEqual(expect.arrayContaining(["NATGAS", "UKOIL"]));
  };
  await hasWorkOfDemo();
  await expect.poll(copyOf(demo, "__favorites")).toMatch(/NATGAS.*UKOIL/);

  await terminal.shell.clickMenu("auth.logout");
  await signIn(terminal, anna?.email);
  await terminal.page.getByRole("button", { name: "Überspringen" }).click();
  await star(terminal, "GBPJPY");
  await expect.poll(copyOf(anna, "__favorites")).toContain("GBPJPY");
  expect(await stateOf(terminal)).toEqual({
    theme: "dark",
    drawings: 0,
    panels: ["Chart", "Watchlist", "Trade-Panel"],
  });
  expect(JSON.stringify(anna?.workspaces)).not.toMatch(/NATGAS|light|dw-1-1/);
  expect(JSON.stringify(demo?.workspaces)).not.toContain("GBPJPY");

  await terminal.shell.clickMenu("auth.logout");
  // From now on, the server also sends ids. The users must still find the data that only this computer has.
  server.sessionFields = ["id", "email"];
  await signIn(terminal, demo?.email);
  await hasWorkOfDemo();
  expect(await terminal.page.evaluate(() => localStorage["terminal.storage-owner"])).toBe(demo?.email);
});

test("work from two computers is merged, even the last change, and an unnamed user sees nobody's work", async () => {
  const terminal = await launch({ storage: { ...KNOWS_TERMINAL, "brantel-drawings-v2": DRAWINGS } });
  const { server } = terminal.world;
  const [demo, anna] = ["demo", "anna"].map((name) => server.users.all.find(({ email }) => email.startsWith(name)));
  const copy = () => demo?.workspaces.find(({ name }) => name === "__favorites") ?? { config: [] };

  await expect.poll(() => copy().config).toContain("EURUSD");
  copy().config = ["EURUSD", "NATGAS"];
  await star(terminal, "UKOIL");
  await expect.poll(() => copy().config).toEqual(["EURUSD", "NATGAS", "UKOIL"]);
  await expect.poll(() => favourites(terminal)).toEqual(["EURUSD", "NATGAS", "UKOIL"]);

  await star(terminal, "NATGAS");
  await terminal.restart();
  await expect.poll(() => copy().config).toEqual(["EURUSD", "UKOIL"]);
  expect(await favourites(terminal)).toEqual(["EURUSD", "UKOIL"]);

  await terminal.shell.clickMenu("auth.logout");
  server.fail("GET /api/auth/session", { status: 500 });
  await signIn(terminal, anna?.email);
  await terminal.page.getByRole("button", { name: "Überspringen" }).click();
  expect((await stateOf(terminal)).drawings).toBe(0);
  await star(terminal, "GBPJPY");
  server.mend();
  const copyOfAnna = () => JSON.stringify(anna?.workspaces.find(({ name }) => name === "__favorites")?.config);
  await expect.poll(copyOfAnna).toContain("GBPJPY");
  expect(copyOfAnna()).not.toContain("UKOIL");
  expect(JSON.stringify(demo?.workspaces)).not.toContain("GBPJPY");
});

test("a change that was made two seconds before a kill of the program is still there", async () => {
  const terminal = await launch();
  terminal.world.server.fail("/api/workspaces", { status: 500 });
  const { shell, page } = terminal;
  await page.getByRole("tab").first().waitFor();
  await shell.clickMenu("workspace.save");
  await page.getByLabel("Name des Layouts").fill("Morgen");
  await page.keyboard.press("Enter");
  await page.getByText("Morgen").waitFor();
  await page.keyboard.press("Escape");
  await star(terminal, "NATGAS");
  await shell.clickMenu("theme.light");
  await shell.clickMenu("layout.reset.scalper");
  await page.waitForTimeout(2_000);
  await terminal.kill();

  await terminal.start();
  await expect.poll(() => stateOf(terminal)).toMatchObject({ theme: "light", panels: ["Chart", "Trade-Panel"] });
  expect(await favourites(terminal)).toContain("NATGAS");
  await terminal.shell.clickMenu("workspace.manage");
  await terminal.page.getByText("Morgen").waitFor();
});

async function star({ page }: Terminal, symbol: string): Promise<void> {
  await page.getByRole("main").waitFor();
  await page.keyboard.press("Control+l");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("textbox").fill(symbol);
  // Move the pointer away first, because the terminal refuses a click on a button that appears under a resting pointer.
  await page.mouse.move(0, 0);
  await dialog
    .getByRole("button", { name: /Zu Favoriten hinzufügen|Aus Favoriten entfernen/ })
    .first()
    .click();
  await page.keyboard.press("Escape");
}

const favourites = ({ page }: Terminal) =>
  page.evaluate(() => JSON.parse(localStorage["brantel-favorites-v1"] ?? "{}").state?.symbols);

/** Returns what each user has separately: the theme, the number of drawings, and the panels. */
async function stateOf({ page }: Terminal) {
  const panels = await page.locator(".dv-default-tab").allInnerTexts();
  return {
    theme: await page.evaluate(() => document.documentElement.className),
    drawings: await page.evaluate(
      () => JSON.parse(localStorage["brantel-drawings-v2"] ?? "{}").state?.drawings.length ?? 0,
    ),
    panels: panels.map((title) => title.replace(/ — .*/, "")),
  };
}

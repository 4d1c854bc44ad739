import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { MenuView } from "../standins/electron/control";
import { launch } from "./harness";
import { signIn } from "./sign-in";
import { typeInto } from "./type-into";

test("whatever changes the layout of the screen, the next order goes to the chosen account", async () => {
  const terminal = await launch({ connected: 2 });
  const { page, shell } = terminal;
  await page.getByText(/^Immer Nordwind Markets/).click();
  await page.getByText("Klassisch", { exact: true }).click();
  await chooseOnChart(page, "Bergstein Invest");
  const stays = async (act: string) => {
    await shell.clickMenu("panels.toggleTradePanel");
    // After a new sign-in, the bridge needs time to start.
    const patience = { message: `after ${act}`, timeout: 120_000 };
    await expect.poll(() => quickBuy(page), patience).toMatch(/ Lot · Bergstein Invest$/);
  };
  await stays("the choice");

  await shell.clickMenu("workspace.save");
  await page.getByLabel("Name des Layouts").fill("Morgen");
  await page.keyboard.press("Enter");
  await page.getByText("Morgen").waitFor();
  await stays("saving the layout");

  const view = (await shell.menu()).find(({ label }) => label === "Ansicht")?.items ?? [];
  for (const { id, label } of itemsIn(view).filter((item) => item.id)) {
    await shell.clickMenu(id);
    await stays(label);
  }
  for (const mode of ["Frei", "Andocken"]) {
    await page.getByText(mode, { exact: true }).click();
    await stays(mode);
  }
  await shell.clickMenu("workspace.load");
  await page.getByRole("listitem").filter({ hasText: "Morgen" }).getByRole("button", { name: "Öffnen" }).click();
  await stays("opening a saved layout");
  const file = { schema: "brantel-workspace", config: { layoutName: "daytrader" } };
  const chooser = page.waitForEvent("filechooser");
  // Wait for an answer of the page. By then, the browser knows that the test will choose the file.
  await page.evaluate(() => {});
  await shell.clickMenu("workspace.import");
  const buffer = Buffer.from(JSON.stringify(file));
  await (await chooser).setFiles({ name: "w.json", mimeType: "application/json", buffer });
  await page.getByRole("tab", { name: "Verlauf" }).waitFor();
  await stays("importing a workspace");

  await shell.clickMenu("auth.logout");
  await signIn(terminal);
  await stays("signing in again");
}, 480_000);

test.each(["Andocken", "Frei"])(
  "a ticket that was closed forgets its order, and a ticket that was hidden keeps it (%s)",
  async (mode) => {
    const { page, shell } = await launch({ connected: 2 });
    await page.getByText(/^Immer Nordwind Markets/).click();
    await page.getByText("Klassisch", { exact: true }).click();
    await chooseOnChart(page, "Bergstein Invest");
    await page.getByText(mode, { exact: true }).click();
    await expect.poll(() => quickBuy(page)).toContain("Bergstein");
    const isFree = mode === "Frei";
    const head = (name: string) =>
      isFree ? page.getByRole("region", { name, exact: true }) : page.getByRole("tab", { name, exact: true });
    const close = (name: string) =>
      (isFree
        ? head(name).getByRole("button", { name: "Schließen", exact: true })
        : head(name).locator(".dv-default-tab-action")
      ).click();

    const second = page.locator('[data-tour="trade-2"]');
    const lot = second.getByLabel("Lot-Grösse");
    const openSecond = async () => {
      await shell.clickMenu("panels.newTrade");
      await second.getByRole("button", { name: /^Nordwind Markets/ }).click();
    };
    await openSecond();
    await typeInto(lot, "1.50");
    await shell.clickMenu("panels.toggleTradePanel");
    await head("Trade 2").click({ position: { x: 20, y: 10 } });
    expect(await lot.inputValue()).toBe("1.50");
    await close("Trade 2");
    await openSecond();
    expect(await lot.inputValue()).toBe("0.10");

    await close("Chart — XAUUSD");
    await shell.clickMenu("panels.toggleTradePanel");
    await expect.poll(() => quickBuy(page)).toMatch(/ Lot · Nordwind Markets$/);
  },
);

async function chooseOnChart(page: Page, account: string): Promise<void> {
  await page.getByRole("combobox", { name: /Kurs/ }).first().selectOption({ label: account });
  await page.getByLabel("Hier traden").first().check();
}

async function quickBuy(page: Page): Promise<string> {
  // Some menu items open a dialog, so close it.
  await page.keyboard.press("Escape");
  const buttons = page.getByRole("button", { name: /^Quick Buy/ });
  return buttons.evaluateAll(([button]) => button?.getAttribute("aria-label") ?? "");
}

const itemsIn = (items: readonly MenuView[]): MenuView[] =>
  items.flatMap((item) => [item, ...itemsIn(item.items ?? [])]);

const stored = (state: object, version = 0) => ({ state, version });
const placed = (id: string, component: string, x: number, y: number, width: number, height: number, z: number) => {
  const params = component === "chart" ? { params: { symbol: "EURUSD" } } : {};
  return { id, component, title: id, x, y, width, height, z, ...params };
};
/** Two tickets for EURUSD, a chart of another link group, and the watchlist. The second ticket is in no link group. */
const TWO_TICKETS = {
  "brantel-terminal-settings-v1": stored({ hasSeenTour: true, tradeMode: "classic" }),
  "brantel-symbol-groups-v1": stored({
    groupSymbols: { blue: "EURUSD", green: "EURUSD" },
    panelGroups: { "chart-main": "blue", "chart-2": "green", watchlist: "blue", trade: "blue", "trade-2": "none" },
    panelSymbols: { "trade-2": "EURUSD" },
  }),
  "brantel-terminal-workspace-v1": stored(
    {
      currentName: "Two",
      currentConfig: {
        layoutName: "custom",
        panelMode: "float",
        schemaVersion: 2,
        floatModel: {
          nextZ: 6,
          panels: [
            placed("chart-main", "chart", 0, 0, 620, 420, 1),
            placed("chart-2", "chart", 0, 425, 420, 380, 2),
            placed("watchlist", "watchlist", 425, 425, 200, 380, 3),
            placed("trade", "trade", 630, 0, 340, 640, 4),
            placed("trade-2", "trade", 980, 0, 340, 640, 5),
          ],
        },
      },
    },
    2,
  ),
};

test("an account that is chosen in one panel doesn't change the account of other tickets", async () => {
  const { page, world } = await launch({ connected: 2, storage: TWO_TICKETS });
  const panel = (id: string) => page.locator(`[data-tour="${id}"]`).first();
  const pick = async (id: string, account: RegExp) => {
    await panel(id).getByRole("button", { name: "EURUSD", exact: true }).first().click();
    const picker = page.getByRole("dialog");
    await typeInto(picker.getByRole("textbox"), "EURUSD");
    await picker.getByRole("region", { name: account }).getByText("EURUSD", { exact: true }).first().click();
  };
  const accounts = () => Promise.all(["trade", "trade-2"].map((id) => panel(id).locator("header").first().innerText()));
  const stay = async (act: string, main: string, second: string) => {
    // If a ticket changes its account, it does so within a few frames.
    await page.waitForTimeout(500);
    const named = [expect.stringContaining(main), expect.stringContaining(second)];
    await expect.poll(accounts, { message: `after ${act}` }).toEqual(named);
  };
  await panel("trade")
    .getByText(/^Immer Nordwind/)
    .click();
  await panel("trade-2")
    .getByRole("button", { name: /Südlicht/ })
    .click();
  await stay("an answer in each", "Nordwind", "Südlicht");
  await pick("trade-2", /Bergstein/);
  await stay("a pick in the second", "Nordwind", "Bergstein");
  await pick("chart-2", /Südlicht/);
  await stay("a pick in a chart of another group", "Nordwind", "Bergstein");
  await panel("watchlist").getByText("EURUSD").first().click();
  await stay("a click in the watchlist", "Nordwind", "Bergstein");
  await pick("chart-main", /Südlicht/);
  await stay("a pick in a chart of the first's group", "Südlicht", "Bergstein");
  await panel("trade-2")
    .getByRole("button", { name: /^Kaufen/ })
    .click();
  await expect.poll(() => world.accounts.positions("mt5-2")).toMatchObject([{ symbol: "EURUSD" }]);
});

test("no change in one ticket affects the order in another ticket", async () => {
  const answers = { trade: { EURUSD: "mt5-1" }, "trade-2": { EURUSD: "mt5-remote" } };
  const { page } = await launch({ storage: { ...TWO_TICKETS, "brantel-trade-wahl-v1": answers } });
  const controlsOf = (id: string) =>
    page
      .locator(`[data-tour="${id}"] section`)
      .locator("input, select, button:not(header *, [data-money], [aria-haspopup], [aria-hidden])")
      .filter({ hasNotText: /^(Risk-basiert|Klassisch)$/ });
  const controls = controlsOf("trade");
  const setInOther = () =>
    controlsOf("trade-2").evaluateAll((all) =>
      all.map((each) => [each.ariaLabel, each.textContent, each.ariaChecked, (each as HTMLInputElement).value]),
    );
  for (const mode of ["Klassisch", "Risk-basiert"]) {
    await page.getByRole("radio", { name: mode }).first().click();
    await controls.first().waitFor();
    const before = await setInOther();
    // The loop also uses the controls that appear after a click.
    for (let at = 0; at < (await controls.count()); at++) {
      const control = controls.nth(at);
      const [tag, name] = await control.evaluate((each) => [each.tagName, each.ariaLabel ?? each.textContent]);
      if (tag === "SELECT") await control.selectOption({ index: 1 });
      else if (tag === "INPUT") await typeInto(control, "2");
      else if (await control.isEnabled()) await control.click();
      expect(await setInOther(), `after ${name}`).toEqual(before);
    }
  }
});

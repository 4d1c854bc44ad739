import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { MenuView } from "../standins/electron/control";
import { launch } from "./harness";
import { signIn } from "./sign-in";

test("whatever rearranges the screen, the next order goes to the account that was chosen", async () => {
  const terminal = await launch({ connected: 2 });
  const { page, shell } = terminal;
  await page.getByText(/^Immer Nordwind Markets/).click();
  await page.getByText("Klassisch", { exact: true }).click();
  await chooseOnChart(page, "Bergstein Invest");
  const stays = async (act: string) => {
    await shell.clickMenu("panels.toggleTradePanel");
    await expect.poll(() => quickBuy(page), { message: `after ${act}` }).toMatch(/ Lot · Bergstein Invest$/);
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
  await page.getByText("Morgen").hover();
  await page.getByRole("button", { name: "Öffnen" }).click();
  await stays("opening a saved layout");
  const file = { schema: "brantel-workspace", config: { layoutName: "daytrader" } };
  const chooser = page.waitForEvent("filechooser");
  // By its answer the browser knows that the test chooses the file.
  await page.evaluate(() => {});
  await shell.clickMenu("workspace.import");
  const buffer = Buffer.from(JSON.stringify(file));
  await (await chooser).setFiles({ name: "w.json", mimeType: "application/json", buffer });
  await page.getByRole("tab", { name: "Verlauf" }).waitFor();
  await stays("importing a workspace");

  await shell.clickMenu("auth.logout");
  await signIn(terminal);
  await stays("signing in again");
}, 240_000);

test.each(["Andocken", "Frei"])(
  "a panel that is closed leaves no order behind, a hidden one does (%s)",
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

    const lot = page.locator('[data-tour="trade-2"]').getByLabel("Lot-Grösse");
    await shell.clickMenu("panels.newTrade");
    await lot.fill("1.50");
    await shell.clickMenu("panels.toggleTradePanel");
    await head("Trade 2").click({ position: { x: 20, y: 10 } });
    expect(await lot.inputValue()).toBe("1.50");
    await close("Trade 2");
    await shell.clickMenu("panels.newTrade");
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

async function quickBuy(page: Page): Promise<string | null> {
  // Some of the items open a dialog.
  await page.keyboard.press("Escape");
  const button = page.getByRole("button", { name: /^Quick Buy/ }).first();
  return button.getAttribute("aria-label", { timeout: 1_000 }).catch(() => null);
}

const itemsIn = (items: readonly MenuView[]): MenuView[] =>
  items.flatMap((item) => [item, ...itemsIn(item.items ?? [])]);

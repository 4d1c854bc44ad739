import { expect, test } from "vitest";
import { launch } from "./harness";
import { accountState, LOCAL } from "./order-ticket";
import type { Terminal } from "./terminal";
import { watchButtons } from "./watch-buttons";

const WIDTHS = [1180, 1366, 1480, 1920];

interface Happening {
  name: string;
  /** Where the buttons stand still, of what the user himself changes. */
  within?: string;
  happen(terminal: Terminal): Promise<unknown>;
}

const TOOLBAR = "[role=toolbar]";
const press = (role: "button" | "radio" | "tab", name: string) => ({
  happen: ({ page }: Terminal) => page.getByRole(role, { name }).first().dispatchEvent("click"),
});

async function turn(terminal: Terminal, state: string): Promise<void> {
  terminal.world.accounts.setState(LOCAL.id, state);
  await expect.poll(() => accountState(terminal)).toBe(state);
}

/** Each begins where the one before has ended. */
const AT_THE_BROKER: readonly Happening[] = [
  { name: "the ticket is hidden", within: TOOLBAR, ...press("tab", "KI-Coach") },
  { name: "the ticket is shown", within: TOOLBAR, ...press("tab", "Trade-Panel") },
  { name: "the panels float", within: TOOLBAR, ...press("radio", "Frei") },
  { name: "the panels are docked", within: TOOLBAR, ...press("radio", "Andocken") },
  { name: "a drawing tool is taken", ...press("button", "Horizontale Linie") },
  { name: "it is laid down", happen: ({ page }) => page.keyboard.press("Escape") },
  { name: "the account drops", happen: (terminal) => turn(terminal, "reconnecting") },
  { name: "the account returns", happen: (terminal) => turn(terminal, "connected") },
];

test("no button that trades slides to where another one has just lain", async () => {
  const terminal = await launch();
  const { page } = terminal;
  await terminal.usable();
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: LOCAL.name }).first().click();
  await page.getByRole("button", { name: /^Quick Buy: XAUUSD/ }).waitFor();

  const buttons = await watchButtons(page);
  const slides: string[] = [];
  for (const width of WIDTHS) {
    await page.setViewportSize({ width, height: 900 });
    for (const { name, within = "body", happen } of AT_THE_BROKER)
      for (const slide of await buttons.slidesAt(() => happen(terminal), within))
        slides.push(`${width} px, ${name}: ${slide}`);
  }
  expect(slides).toEqual([]);
});

import { expect } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";
import { drag } from "./order-ticket";
import type { LaunchOptions } from "./terminal";

const BITCOIN = { groupSymbols: { blue: "BTCUSD" }, groupTimeframes: { blue: "M15" } };
const STORAGE = { ...KNOWS_TERMINAL, "brantel-symbol-groups-v1": { state: BITCOIN, version: 0 } };

interface Linked {
  /** The exchange's name in the connect dialog. */
  name: string;
  id: string;
  passphrase?: boolean;
}

interface DeskOptions extends Pick<LaunchOptions, "late"> {
  /** True if positions are closed by an order that follows the price. */
  closesAsMaker?: boolean;
}

/** Opens Bitcoin's chart, the order panel and the positions. Accounts at `exchanges` have no positions or orders. */
export async function openExchangeDesk(exchanges: string[], { closesAsMaker = false, late }: DeskOptions = {}) {
  const makers = { "kestrova-maker-einstieg-v1": { state: { e: { aktivSchliessen: closesAsMaker } }, version: 0 } };
  const terminal = await launch({ connected: 0, exchanges, late, storage: { ...STORAGE, ...makers } });
  const { page, shell, world } = terminal;
  await terminal.usable();
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  const button = (name: string | RegExp) => ticket.getByRole("button", { name, exact: true });
  const dialog = page.getByRole("alertdialog").filter({ hasText: "Risiko bestätigen" });
  return {
    terminal,
    page,
    world,
    ticket,
    button,
    order: ticket.getByRole("button", { name: /^Order senden/ }),
    /** Returns the section of the positions panel that lists the positions at one exchange. */
    section: (name: string) => page.getByRole("region", { name }),
    pill: (id: string) => page.locator(`[data-price-line^="${id}"]`),
    async link({ name, id, passphrase }: Linked) {
      await shell.clickMenu("broker.connect");
      const connect = page.getByRole("dialog");
      if (passphrase) await connect.getByRole("button", { name: new RegExp(`${name} Krypto`) }).click();
      else {
        await connect.getByText("Andere Börse").click();
        await connect.getByPlaceholder("Börse suchen").fill(id);
        await connect.getByRole("button", { name: id }).click();
      }
      await connect.getByLabel("API-Key").fill("key-12345");
      await connect.getByLabel("API-Secret").fill("secret-12345");
      if (passphrase) await connect.getByLabel("Passphrase").fill("phrase-12345");
      await page.keyboard.press("Enter");
      await connect.getByText(`${name} ist verbunden`).waitFor();
      await connect.getByRole("button", { name: "Schliessen" }).click();
    },
    /** Accepts the risk in the dialog with this title. */
    async accept(title: string) {
      const asked = dialog.filter({ hasText: title });
      await asked.getByRole("checkbox").first().check();
      await asked.getByRole("button", { name: /Verstanden/ }).click();
      await asked.waitFor({ state: "detached" });
    },
    /** Opens the draft of an order on the chart, as the chart's menu does. */
    openDraft: (seite: "long" | "short" | "schliessen", preis: number) =>
      page.evaluate((detail) => dispatchEvent(new CustomEvent("brantel:chart-order", { detail })), {
        panelId: "chart-main",
        seite,
        preis,
      }),
    async drag(id: string, by: number) {
      const line = page.locator(`[data-price-line^="${id}"]`);
      await expect.poll(() => line.isVisible()).toBe(true);
      await drag(terminal, line, by);
    },
  };
}

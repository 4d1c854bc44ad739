import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { launch } from "./harness";
import { LOCAL } from "./order-ticket";
import type { LaunchOptions } from "./terminal";

interface Look {
  locale: "de" | "en" | "es" | "fr" | "it";
  density: "compact" | "normal" | "large" | "extra-large" | "xxl";
  width: number;
  height: number;
}

/** Long texts wrap in narrow panels, and large ones even earlier. */
const LOOKS: readonly Look[] = [
  { locale: "de", density: "large", width: 1280, height: 800 },
  { locale: "en", density: "compact", width: 1024, height: 700 },
  { locale: "es", density: "xxl", width: 1480, height: 900 },
  { locale: "fr", density: "xxl", width: 1920, height: 1500 },
  { locale: "it", density: "extra-large", width: 1024, height: 700 },
];

interface Desk {
  page: Page;
  ticket: Locator;
  /** Returns the terminal's text for a key in the current language. */
  t: (key: string) => string;
  price: number;
}

/** Opens a form, and returns the part of the page in which nothing may move. Each form starts where the last one ended. */
type Open = (desk: Desk) => Promise<Locator>;

interface Market extends LaunchOptions {
  symbol: string;
  forms: Readonly<Record<string, Open>>;
}

const choose = (place: Locator, name: string) => place.getByRole("radio", { name, exact: true }).first().click();
const press = (place: Locator | Page, name: string) => place.getByRole("button", { name, exact: true }).first().click();

/** Opens the classic ticket. The stop and the target are typed in these units. */
const classic =
  (stop: string, target: string): Open =>
  async ({ ticket, t }) => {
    await choose(ticket, t("trade.modeClassic"));
    const unit = (name: string) => ticket.getByRole("combobox", { name: t(name) });
    await unit("trade.sltp.slModeAria").selectOption({ label: t(`trade.sltp.mode${stop}`) });
    await unit("trade.sltp.tpModeAria").selectOption({ label: t(`trade.sltp.mode${target}`) });
    return ticket;
  };

const exchangeForm =
  (...choices: string[]): Open =>
  async ({ ticket, t }) => {
    for (const choice of choices) await choose(ticket, t(choice));
    return ticket;
  };

const MARKETS: Readonly<Record<string, Market>> = {
  broker: {
    symbol: "EURUSD",
    past: ({ accounts }) =>
      void accounts.trade({ connection_id: LOCAL.id, command_id: "c", symbol: "EURUSD", action: "buy", volume: 0.5 }),
    forms: {
      "classic, with prices": classic("Price", "Price"),
      "classic, with distances": classic("Pips", "Rr"),
      "classic, with amounts of money": classic("Currency", "Currency"),
      "by risk": async ({ ticket, t }) => {
        await choose(ticket, t("trade.modeRisk"));
        await press(ticket, t("trade.risk2.showSl"));
        return ticket;
      },
      "by risk, without a stop": async ({ ticket, t }) => {
        await press(ticket, t("trade.risk2.deleteSl"));
        return ticket;
      },
      "partial close": async ({ page }) => {
        const row = page.getByRole("row").filter({ hasText: "EURUSD" }).filter({ hasText: "BUY" });
        await row.getByRole("button", { name: "½" }).click();
        return row;
      },
    },
  },
  exchange: {
    symbol: "BTCUSD",
    connected: 0,
    exchanges: ["bitget"],
    past: ({ server }) => {
      const account = server.crypto.account("bitget");
      const long = { symbol: "BTCUSDT", size: "0.04", leverage_acknowledged: true };
      account.order({ ...long, market: "futures", side: "long", action: "open", orderType: "market" }, "long");
      account.plans.placeTpsl({ ...long, holdSide: "long", planType: "loss_plan", triggerPrice: "90000" });
    },
    forms: {
      coins: exchangeForm("cryptoTrade.marketSpot", "cryptoTrade.typeLimit"),
      "futures, with the settings of maker orders": async (desk) => {
        const { ticket, t } = desk;
        await exchangeForm("cryptoTrade.marketFutures", "cryptoTrade.actionOpen", "cryptoTrade.typeLimit")(desk);
        await press(ticket, t("maker.auf"));
        return ticket;
      },
      "close a part": exchangeForm("cryptoTrade.actionClose"),
      "quick trades on the chart": async ({ page, t }) => {
        await press(page, t("chartHandel.einstellungen"));
        return page
          .locator("[data-chart-controls], [data-radix-popper-content-wrapper]")
          .filter({ has: page.locator("input") })
          .last();
      },
      "order on the chart": async ({ page, price, t }) => {
        await page.keyboard.press("Escape");
        const draft = { panelId: "chart-main", seite: "long", preis: price * 0.99 };
        await page.evaluate((detail) => dispatchEvent(new CustomEvent("brantel:chart-order", { detail })), draft);
        return page
          .locator("section div")
          .filter({ has: page.getByRole("button", { name: t("chartOrder.setzen"), exact: true }) })
          .last();
      },
      "stop and target of a position": async ({ page }) => {
        await press(page, "SL/TP");
        return page.getByRole("dialog");
      },
    },
  },
};

const TEXTS = join(import.meta.dirname, "../page/texts");
const SETTINGS = "brantel-terminal-settings-v1";

async function open({ locale, density, width, height }: Look, { symbol, forms, ...options }: Market): Promise<Desk> {
  const texts = JSON.parse(readFileSync(join(TEXTS, `${locale}.json`), "utf8"));
  const groups = { groupSymbols: { blue: symbol }, groupTimeframes: { blue: "M15" } };
  const settings = { state: { ...KNOWS_TERMINAL[SETTINGS].state, locale, density }, version: 0 };
  const storage = { [SETTINGS]: settings, "brantel-symbol-groups-v1": { state: groups, version: 0 } };
  const terminal = await launch({ ...options, storage });
  const { page, world } = terminal;
  await terminal.usable();
  await page.setViewportSize({ width, height });
  await page.evaluate(() => dispatchEvent(new CustomEvent("brantel:layout-reset", { detail: { name: "daytrader" } })));
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket
    .getByRole("button", { name: /^(Nordwind|Bitget)/ })
    .first()
    .click();
  await ticket.getByRole("radio").first().waitFor();
  return {
    page,
    ticket,
    t: (key) => key.split(".").reduce((part, name) => part[name], texts),
    price: world.market.quote(symbol)?.last ?? 0,
  };
}

/** Types the texts into each field of the form, letter by letter, and returns what has moved. */
async function movesIn(form: Locator, texts: readonly string[]): Promise<string[]> {
  const fields = form.locator("input[inputmode=decimal]:enabled");
  await fields.first().waitFor();
  const moves: string[] = [];
  for (const field of await fields.all()) {
    await field.click();
    const found = await form.evaluate(async (root, typed) => {
      const field = document.activeElement as HTMLInputElement;
      const name = field.ariaLabel ?? field.labels?.[0]?.textContent;
      // The labels on the chart move with the prices.
      const controls = [...root.querySelectorAll("button, input, select")].filter(
        (one) => !one.closest("[data-price-line]"),
      );
      const places = controls.map((control) => [control, control.getBoundingClientRect()] as const);
      const found = new Map<string, string>();
      const look = async () => {
        await new Promise(requestAnimationFrame);
        await new Promise((done) => setTimeout(done));
        for (const [control, { left, top, width }] of places) {
          const now = control.getBoundingClientRect();
          const by = [now.left - left, now.top - top].map(Math.round);
          const label = control.ariaLabel || control.textContent || control.className;
          // A control without a width isn't shown.
          if (width * now.width > 0 && by.some(Boolean))
            found.set(label, `"${field.value}" in "${name}" moves "${label}" by ${by}`);
        }
      };
      for (const text of [...typed, field.value]) {
        field.select();
        document.execCommand("delete");
        await look();
        for (const letter of text) {
          document.execCommand("insertText", false, letter);
          await look();
        }
      }
      return [...found.values()];
    }, texts);
    moves.push(...found);
  }
  return moves;
}

const CASES = Object.keys(MARKETS).flatMap((market) => LOOKS.map((look) => ({ market, ...look })));

test.each(CASES)(
  "typing into an order at the $market moves no field or button ($locale, $density)",
  async ({ market, ...look }) => {
    const desk = await open(look, MARKETS[market] as Market);
    const { price } = desk;
    const near = [0.99, 1, 1.01].map((share) => (price * share).toPrecision(6));
    const moves: Record<string, string[]> = {};
    for (const [name, show] of Object.entries((MARKETS[market] as Market).forms))
      moves[name] = await movesIn(await show(desk), ["12x", "9999999", "1.000", ...near]);
    expect(moves).toEqual(Object.fromEntries(Object.keys(moves).map((name) => [name, []])));
  },
);

import { expect, test } from "vitest";
import type { Fault } from "../standins/http";
import { openExchangeDesk } from "./exchange-desk";
import { typeInto } from "./type-into";

type Desk = Awaited<ReturnType<typeof openExchangeDesk>>;

interface Case {
  fault: Fault;
  /** True if the exchange has the order in the end, even if the terminal had to send the order again. */
  runs: boolean;
}

/** Two successive faults must end with different messages, because the test doesn't notice a repeated message. */
const FAULTS: Record<string, Case> = {
  "executed, but the answer is lost": { fault: { loseAnswer: true }, runs: true },
  "the connection breaks before the order is executed": { fault: { drop: true }, runs: true },
  "executed, but reported as a failure": {
    fault: { status: 502, body: { error: "exchange_unreachable" }, afterwards: true },
    runs: true,
  },
  "still being executed": { fault: { status: 409, body: { error: "execution_in_progress" } }, runs: true },
  "executed, but a gateway answers 503": {
    fault: { status: 503, body: "upstream connect error or disconnect/reset before headers", afterwards: true },
    runs: true,
  },
  "too many requests": { fault: { status: 429, body: { error: "rate_limited" } }, runs: false },
  "refused with status 200": { fault: { body: { ok: false, error: "insufficient_balance" } }, runs: false },
};

const SAYS_DONE = /platziert|gesendet|(?<!NICHT )geschlossen|(doch|bereits) ausgeführt|angenommen/;
const SAYS_FAILED =
  /Sicherheits-Sperre|Zu viele Anfragen|Guthaben reicht nicht|nicht ausgeführt|NICHT|fehlgeschlagen|später erneut/;

const STOPPED_RUN = "Von dir abgebrochen.";

interface Road {
  closes: boolean;
  closesAsMaker?: boolean;
  /** Runs before the fault is switched on. */
  prepare?: (desk: Desk) => Promise<void>;
  press: (desk: Desk) => Promise<void>;
}

/** All ways to send a market order for 0.01 coins, or to close a position of this size. */
const WAYS_TO_TRADE: Record<string, Road> = {
  "opened in the order panel": { closes: false, press: ({ order }) => order.click() },
  "opened on the chart": {
    closes: false,
    press: ({ page }) => page.getByRole("button", { name: "Kaufen", exact: true }).first().click(),
  },
  "closed in the order panel": {
    closes: true,
    press: async ({ button }) => {
      await button("Position schliessen").click();
      await button("Ja, schliessen").click();
    },
  },
  "closed on the chart": {
    closes: true,
    press: async ({ pill }) => {
      await pill("crypto-entry").getByRole("button").first().click();
      await pill("crypto-entry").getByRole("button").first().click();
    },
  },
  "closed in the positions panel": {
    closes: true,
    press: async ({ section }) => {
      const row = section("Bitget").getByRole("row").filter({ hasText: "BTCUSDT" });
      await row.getByRole("button", { name: /^Schliessen/ }).click();
      await row.getByRole("button", { name: "Ausführen" }).click();
    },
  },
  "closed from the notice of a run that was stopped": {
    closes: true,
    closesAsMaker: true,
    prepare: async ({ page, button }) => {
      await button("Position schliessen").click();
      await button("Ja, schliessen").click();
      await page.getByText(/^Order liegt bei/).waitFor();
      await page.getByRole("status").getByRole("button", { name: "Abbrechen", exact: true }).last().click();
      await page.getByText(STOPPED_RUN).waitFor();
    },
    press: async ({ page }) => {
      await page.getByRole("button", { name: "Sofort zum Marktpreis" }).click();
      await page.getByRole("button", { name: "Ja, jetzt" }).click();
    },
  },
};

test.each(Object.entries(WAYS_TO_TRADE))(
  "whatever goes wrong with an order %s, it is executed at most once and reported correctly",
  async (_, road) => {
    const desk = await openExchangeDesk(["bitget"], road);
    const { page, world, ticket, button, section, accept } = desk;
    const account = world.server.crypto.account("bitget");
    const size = () => account.futures.positions[0]?.size ?? 0;
    const trade = (action: "open" | "close", key: string) => {
      const order = { market: "futures", symbol: "BTCUSDT", side: "long", leverage_acknowledged: true };
      account.order({ ...order, action, orderType: "market", size: "0.01" }, key);
    };
    await button(/^Bitget/).click();
    await ticket.getByText("Hebel", { exact: true }).first().click();
    world.market.halt("BTCUSD", true);
    await ticket.getByText("BTC", { exact: true }).click();
    await typeInto(ticket.getByLabel("Menge (BTC)").last(), "0.01");
    await typeInto(page.getByPlaceholder("Menge").first(), "0.01");
    await button("Hebel setzen").click();
    await accept("Hebel-Trading");
    // Until then, the terminal refuses orders.
    await page.getByText("Hebel auf 10× gesetzt").first().waitFor();
    if (road.closes) await ticket.getByText("Schliessen", { exact: true }).click();

    const results: Record<string, unknown> = {};
    const expected: Record<string, unknown> = {};
    for (const [name, { fault, runs }] of Object.entries(FAULTS)) {
      const shown = section("Bitget").getByRole("row").filter({ hasText: "BTCUSDT" });
      if (road.closes && size() === 0) {
        // Until then, the row is about the closed position.
        await shown.waitFor({ state: "detached" });
        trade("open", `before ${name}`);
      }
      if (!road.closes && size() > 0) trade("close", `before ${name}`);
      await expect.poll(() => shown.count()).toBe(road.closes ? 1 : 0);
      await road.prepare?.(desk);
      const before = account.orders.all.length;
      const told = await listen(desk);
      world.server.fail("POST /api/crypto/trade/order", { ...fault, times: 1 });
      await road.press(desk);
      await expect
        .poll(async () => (await told()).some((text) => SAYS_DONE.test(text) || SAYS_FAILED.test(text)))
        .toBe(true);
      const texts = await told();
      results[name] = {
        orders: account.orders.all.slice(before).map((order) => order.size),
        saysDone: texts.some((text) => SAYS_DONE.test(text)),
        saysFailed: texts.some((text) => SAYS_FAILED.test(text)),
      };
      expected[name] = { orders: runs ? [0.01] : [], saysDone: runs, saysFailed: !runs };
    }
    expect(results).toEqual(expected);
  },
);

/**
 * Closes all messages about a success, because the test can't notice the same text a second time. Returns a function
 * that returns all texts that the page has shown since then.
 */
async function listen({ page }: Desk): Promise<() => Promise<string[]>> {
  const good = page.getByRole("status").filter({ hasText: SAYS_DONE }).filter({ hasNotText: STOPPED_RUN });
  await expect
    .poll(async () => {
      for (const close of await good.getByRole("button", { name: "Schliessen" }).all()) await close.click();
      return good.allTextContents();
    })
    .toEqual([]);
  await page.evaluate(() => {
    const told = new Set<string>();
    const messages = () => document.querySelectorAll<HTMLElement>("[role=alert], [role=status]");
    const before = new Map([...messages()].map((message) => [message, message.textContent]));
    const take = () => {
      for (const message of messages())
        if (before.get(message) !== message.textContent && !message.querySelector("[role]"))
          told.add(message.textContent ?? "");
    };
    const observer = new MutationObserver(take);
    observer.observe(document.body, { childList: true, subtree: true, characterData: true });
    Object.assign(globalThis, { told });
  });
  return async () => {
    const texts = await page.evaluate(() => [...(globalThis as unknown as { told: Set<string> }).told]);
    // Ignore the notice about a stopped maker run (an order that followed the price), because its text also changes
    // when its button asks a question.
    return texts.filter((text) => !text.includes(STOPPED_RUN));
  };
}

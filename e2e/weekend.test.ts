import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { columnOf } from "./column-of";
import { launch } from "./harness";
import { LOCAL, REMOTE } from "./order-ticket";

const at = (iso: string) => Date.parse(`${iso}Z`);
const PANELS = ["chart-main", "chart-2"];
/** One line is on a candle of Friday, the other where a candle will appear after the weekend. */
const LINES = { "#ff00ff": "2026-09-18T16:00", "#00ffff": "2026-09-20T22:00" };

const stored = (state: object, version = 0) => ({ state, version });
const drawings = PANELS.flatMap((panelId) =>
  Object.entries(LINES).map(([color, time]) => ({
    id: panelId + color,
    type: "vertical",
    panelId,
    symbol: "XAUUSD",
    color,
    createdAt: 1,
    sync: false,
    width: 2,
    points: [{ time: at(time) / 1000, price: 1 }],
  })),
);
/** Two 15-minute charts of gold from accounts with different clocks, next to the watchlist and the order ticket. */
const storage = {
  ...KNOWS_TERMINAL,
  "brantel-terminal-workspace-v1": stored({ currentConfig: { layoutName: "multimon" } }),
  "brantel-trade-source-v1": stored({ viewSourceOverride: { "chart-main": LOCAL.id, "chart-2": REMOTE.id } }),
  "brantel-symbol-groups-v1": stored({
    groupSymbols: { blue: "XAUUSD", green: "XAUUSD" },
    groupTimeframes: { blue: "M15", green: "M15" },
  }),
  "brantel-drawings-v2": stored({ drawings }, 2),
};

test("over a weekend, drawings stay on their candles, and all views agree whether the market is open", async () => {
  const terminal = await launch({ now: at("2026-09-18T20:02"), alwaysOpen: false, storage });
  const { world } = terminal;
  const ticket = terminal.page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket.getByRole("button", { name: LOCAL.name }).first().click();

  const count = (text: string) => terminal.page.getByText(text).count();
  const said = async () => {
    const { page } = terminal;
    const row = page.getByRole("row").filter({ has: page.locator('[data-symbol="XAUUSD"]') });
    const price = world.market.quote("XAUUSD")?.bid.toFixed(2) ?? "";
    const sell = page.getByRole("button", { name: /^Verkaufen/ });
    return {
      closed: await count("Markt geschlossen"),
      fresh: await count("Kurse werden aktualisiert"),
      frozen: await count("Kurse eingefroren"),
      // Crypto markets stay open.
      partly: await count("Offene Märkte aktuell"),
      live: await count("(live)"),
      greyed: await row.locator(".lucide-hourglass").count(),
      // While the market is open, the price can change between two reads, so it isn't compared.
      prices: world.market.isOpen("XAUUSD") || [
        (await row.innerText()).includes(price),
        (await sell.innerText()).includes(price),
      ],
    };
  };
  const OPEN = { closed: 0, frozen: 0, live: 1, greyed: 0, prices: true };
  // Both charts and the ticket say that the market is closed.
  const CLOSED = { closed: 3, fresh: 0, frozen: 0, partly: 1, live: 0, greyed: 1, prices: [true, true] };

  /** Returns the distance between the two lines of each chart, in px. NaN while a line is missing. */
  const distances = () =>
    Promise.all(
      [0, 1].map(async (at) => {
        const chart = terminal.page.locator('[data-tagebuch-symbol="XAUUSD"]').nth(at);
        const [friday, monday] = await Promise.all(
          Object.keys(LINES).map((colour) => chart.evaluate(columnOf, colour)),
        );
        return (monday ?? Number.NaN) - (friday ?? Number.NaN);
      }),
    );
  await expect.poll(said).toMatchObject(OPEN);
  await expect.poll(async () => (await distances()).every(Number.isFinite)).toBe(true);
  const drawn = await distances();
  // A restart can change the width of the candles a little, so allow half an hour. One hour is 15 px wide.
  const isInPlace = async () => (await distances()).every((px, at) => Math.abs(px - (drawn[at] ?? 0)) < 8);
  const goTo = (time: string) => terminal.passTime(at(time) - world.clock.now());

  await goTo("2026-09-19T12:00");
  await expect.poll(said).toEqual(CLOSED);
  // A terminal that is started during the weekend shows the same.
  await terminal.restart();
  await expect.poll(said).toEqual(CLOSED);
  await expect.poll(isInPlace).toBe(true);
  await goTo("2026-09-20T20:58");
  await expect.poll(said).toEqual(CLOSED);
  await goTo("2026-09-20T21:01");
  await expect.poll(said).toMatchObject(OPEN);
  await expect.poll(isInPlace).toBe(true);
  await goTo("2026-09-21T02:07");
  await expect.poll(said).toMatchObject(OPEN);
  await expect.poll(isInPlace).toBe(true);
});

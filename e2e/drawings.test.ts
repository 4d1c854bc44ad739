import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { columnOf } from "./column-of";
import { launch } from "./harness";
import { LOCAL, REMOTE } from "./order-ticket";

const CHART = '[data-tagebuch-symbol="XAUUSD"]';
const SETTINGS = "brantel-terminal-settings-v1";
const DRAWINGS = "brantel-drawings-v2";
const FREE_HAND = { [SETTINGS]: { state: { ...KNOWS_TERMINAL[SETTINGS].state, magnetModus: "aus" }, version: 0 } };

type Place = readonly [x: number, y: number];
interface Stored {
  id: string;
  type: string;
  points: { time: number; price: number }[];
  [field: string]: unknown;
}

const stored = (page: Page): Promise<Stored[]> =>
  page.evaluate((key) => {
    // Make the store write its delayed changes now.
    dispatchEvent(new Event("pagehide"));
    return JSON.parse(localStorage.getItem(key) ?? "null")?.state.drawings ?? [];
  }, DRAWINGS);

/** Opens a chart whose prices stand still. `go`, `drag` and `click` take places in px from the chart's corner. */
async function chartAtRest(options: Parameters<typeof launch>[0]) {
  const terminal = await launch(options);
  const { page, world } = terminal;
  await page.getByText("Kurse werden aktualisiert").first().waitFor();
  world.market.halt("XAUUSD", true);
  const box = await page.locator(CHART).first().boundingBox();
  if (!box) throw new Error("There is no chart");
  const go = ([x, y]: Place, steps = 1) => page.mouse.move(box.x + x, box.y + y, { steps });
  const drag = async (from: Place, to: Place) => {
    await go(from);
    await page.mouse.down();
    await go(to, 3);
    await page.mouse.up();
  };
  const click = async (at: Place) => {
    await go(at);
    await page.mouse.down();
    await page.mouse.up();
  };
  return { ...terminal, terminal, page, go, drag, click };
}

const TWO_POINTS = ["trendline", "ray", "arrow", "fib", "rectangle"] as const;
const COMMANDS: Record<string, string> = {
  trendline: "Trendline",
  ray: "Ray",
  arrow: "Arrow",
  fib: "Fib",
  rectangle: "Rect",
  horizontal: "Horizontal",
  vertical: "Vertical",
};

test("every tool draws by drag and by click, and a drawing can be moved, copied, locked, restyled and deleted", async () => {
  const { page, terminal, go, drag, click } = await chartAtRest({ storage: FREE_HAND });
  const take = async (type: string) => {
    await terminal.shell.clickMenu(`chart.draw${COMMANDS[type]}`);
    await page.locator(`[data-drawing-tool="${type}"]`).waitFor();
  };
  const earlier = (await stored(page)).length;
  const drawn = async () => (await stored(page)).slice(earlier);
  const last = async () => (await drawn()).at(-1);
  const untilCount = (count: number) => expect.poll(async () => (await drawn()).length).toBe(count);
  const untilChanged = async (before: Stored | undefined) => {
    await expect.poll(async () => (await last())?.points).not.toEqual(before?.points);
    return last();
  };
  const [from, to]: [Place, Place] = [
    [300, 200],
    [420, 320],
  ];

  for (const type of TWO_POINTS) {
    await take(type);
    await drag(from, to);
    await untilCount(1);
    const dragged = await last();
    await page.keyboard.press("Delete");
    await untilCount(0);
    await take(type);
    await click(from);
    await go([350, 250]);
    await click(to);
    await untilCount(1);
    const clicked = await last();
    expect(clicked, type).toMatchObject({ type, points: dragged?.points });

    // Drag the drawing by its body, which moves all its points by the same distance.
    const body: Place = type === "rectangle" ? [360, 230] : [360, 260];
    await go(body);
    await expect.poll(() => cursorAt(page, body)).toBe("move");
    await drag(body, [body[0] + 80, body[1] + 40]);
    const moved = await untilChanged(clicked);
    const steps = moved?.points.map(({ price }, at) => price - (clicked?.points[at]?.price ?? 0)) ?? [];
    expect(steps[0], type).toBeCloseTo(steps[1] ?? 0, 6);
    await page.keyboard.press("Control+z");
    await expect.poll(async () => (await last())?.points).toEqual(clicked?.points);
    await page.keyboard.press("Control+y");
    await expect.poll(async () => (await last())?.points).toEqual(moved?.points);
    await page.keyboard.press("Control+z");

    // Drag each handle, and undo the change.
    for (const handle of type === "rectangle" ? BOX_HANDLES : [from, to]) {
      await expect.poll(async () => (await last())?.points).toEqual(clicked?.points);
      await drag(handle, [handle[0] + 30, handle[1] + 24]);
      const reshaped = await untilChanged(clicked);
      const changed = [0, 1].flatMap((at) =>
        (["time", "price"] as const).filter((field) => reshaped?.points[at]?.[field] !== clicked?.points[at]?.[field]),
      );
      expect(changed.length, `${type} by ${handle}`).toBe(handle[0] === 360 || handle[1] === 260 ? 1 : 2);
      await page.keyboard.press("Control+z");
    }
    await expect.poll(async () => (await last())?.points).toEqual(clicked?.points);

    // A locked drawing can't be moved, but a copy can be dragged off it.
    await page.getByRole("button", { name: "Sperren (nicht mehr verschiebbar)" }).click();
    await expect.poll(async () => (await last())?.locked).toBe(true);
    await drag(body, [body[0] + 80, body[1] + 40]);
    await page.keyboard.down("Control");
    await drag(body, [body[0] + 100, body[1] + 60]);
    await page.keyboard.up("Control");
    await untilCount(2);
    const [original, copy] = await drawn();
    expect(original?.points).toEqual(clicked?.points);
    expect(copy?.locked).toBe(false);
    await page.getByRole("button", { name: "#ef4444" }).click();
    await page.getByRole("button", { name: "3px" }).click();
    await expect.poll(last).toMatchObject({ color: "#ef4444", width: 3 });
    await page.getByRole("button", { name: "Löschen", exact: true }).click();
    await untilCount(1);
    await click(body);
    await page.keyboard.press("Delete");
    await untilCount(0);
  }

  for (const [type, field] of [
    ["horizontal", "price"],
    ["vertical", "time"],
  ] as const) {
    await take(type);
    await click(from);
    await untilCount(1);
    const clicked = await last();
    await drag(from, to);
    const moved = await untilChanged(clicked);
    expect(moved?.points).toEqual([{ ...clicked?.points[0], [field]: moved?.points[0]?.[field] }]);
    await page.keyboard.press("Delete");
    await untilCount(0);
  }
});

/** Returns the shape of the mouse cursor at this place. */
const cursorAt = (page: Page, [x, y]: Place) =>
  page
    .locator(CHART)
    .first()
    .evaluate(
      (element, [dx, dy]) => {
        const { left, top } = element.getBoundingClientRect();
        return getComputedStyle(document.elementFromPoint(left + dx, top + dy) ?? element).cursor;
      },
      [x, y] as const,
    );

/** The handles of a box from (300, 200) to (420, 320): first the corners, then the middles of the edges. */
const BOX_HANDLES: readonly Place[] = [
  [300, 200],
  [420, 320],
  [300, 320],
  [420, 200],
  [360, 200],
  [360, 320],
  [300, 260],
  [420, 260],
];

test("drawings keep their prices in every timeframe, in each chart of the group and after a restart", async () => {
  const base = { panelId: "chart-main", symbol: "XAUUSD", createdAt: 1, sync: true, width: 5 };
  const colours: Record<string, string> = {
    horizontal: "#ff00ff",
    vertical: "#00ffff",
    trendline: "#ff8000",
    ray: "#80ff00",
    arrow: "#0080ff",
    rectangle: "#ff0080",
    fib: "#8080ff",
  };
  const drawingsAt = (hour: number, price: number) =>
    Object.entries(colours).map(([type, color], at) => {
      const points = [
        { time: hour + (at - 20) * 3600, price: price - 4 * at },
        { time: hour + (at - 10) * 3600, price: price + 10 - 4 * at },
      ];
      return { ...base, id: `dw-${at}`, type, color, points: type in ONE_POINT ? points.slice(0, 1) : points };
    });
  const damaged = { ...base, id: "damaged", type: "fib", color: "#ffffff", fibLevels: "all", width: "thick" };

  const window = (id: string, x: number) => ({
    id,
    component: "chart",
    title: "",
    x,
    y: 0,
    width: 700,
    height: 700,
    z: 1,
  });
  const currentConfig = {
    panelMode: "float",
    floatModel: { panels: [window("chart-main", 0), window("chart-2", 710)], nextZ: 3 },
  };
  const { terminal, page } = await chartAtRest({
    storage: {
      ...FREE_HAND,
      "brantel-terminal-workspace-v1": { state: { currentConfig }, version: 2 },
      "brantel-symbol-groups-v1": {
        state: { panelGroups: { "chart-2": "blue" }, panelTimeframes: { "chart-2": "M30" } },
        version: 0,
      },
    },
  });
  const [hour, , , , price = 0] = terminal.world.market.bars("XAUUSD", "H1", 1)[0] ?? [0];
  const drawings = drawingsAt(hour, price);
  const record = {
    state: { drawings: [{ ...damaged, points: drawings[0]?.points.concat(drawings[1]?.points ?? []) }, ...drawings] },
    version: 2,
  };
  await terminal.leaveInStorage(DRAWINGS, JSON.stringify(record));

  const seen = (panel: number) => page.locator(CHART).nth(panel).evaluate(coloursSeen, colours);
  const all = Object.keys(colours);
  await page.reload();
  await expect.poll(() => seen(0)).toEqual(all);
  await expect.poll(() => seen(1)).toEqual(all);
  await page.getByRole("button", { name: "M15", exact: true }).first().click();
  await expect.poll(() => seen(0)).toEqual(all);
  await terminal.restart();
  await expect.poll(() => terminal.page.locator(CHART).first().evaluate(coloursSeen, colours)).toEqual(all);
});

const ONE_POINT = { horizontal: 1, vertical: 1 };

/** Runs in the page. Returns the names of the colours that are visible in the chart. */
function coloursSeen(chart: Element, colours: Record<string, string>): string[] {
  const wanted = Object.entries(colours).map(([name, hex]) => {
    const value = Number.parseInt(hex.slice(1), 16);
    return { name, rgb: [value >> 16, (value >> 8) & 255, value & 255] };
  });
  const found = new Set<string>();
  for (const canvas of chart.querySelectorAll("canvas")) {
    const { width, height } = canvas;
    const { data } = canvas.getContext("2d")?.getImageData(0, 0, width, height) ?? { data: [] };
    for (let at = 0; at < data.length; at += 4)
      for (const { name, rgb } of wanted)
        if (rgb.every((part, channel) => Math.abs(part - (data[at + channel] ?? 0)) < 20)) found.add(name);
  }
  return Object.keys(colours).filter((name) => found.has(name));
}

test("a line is at the same candle for accounts whose clocks differ", async () => {
  const { page, terminal, click } = await chartAtRest({ storage: KNOWS_TERMINAL });
  const { market } = terminal.world;
  market.halt("XAUUSD", false);
  const bar = market.bars("XAUUSD", "H1", 16)[0] ?? [0, 0, 0, 0, 0, 0];
  const line = {
    id: "dw-1",
    type: "vertical",
    panelId: "chart-main",
    symbol: "XAUUSD",
    color: "#ff00ff",
    createdAt: 1,
  };
  const record = { state: { drawings: [{ ...line, points: [{ time: bar[0], price: 1 }] }] }, version: 2 };
  await terminal.leaveInStorage(DRAWINGS, JSON.stringify(record));
  await page.reload();

  const chart = page.locator(CHART).first();
  const clocks = () => page.evaluate(() => localStorage.getItem("brantel-account-clocks-v1"));
  for (const [at, account] of [LOCAL, REMOTE].entries()) {
    const source = page.getByLabel("Kurs von").first();
    await source.click();
    await page.getByRole("option", { name: account.name }).first().click();
    // Until the account's clock is known, the line can be some candles beside its place.
    await expect.poll(clocks).toContain(account.id);
    await expect.poll(() => chart.evaluate(columnOf, "#ff00ff")).not.toBeNull();
    await terminal.shell.clickMenu("chart.drawHorizontal");
    await page.locator('[data-drawing-tool="horizontal"]').waitFor();
    // The magnet moves the new line to a price of the candle at this place.
    await click([(await chart.evaluate(columnOf, "#ff00ff")) ?? 0, 200]);
    await expect.poll(async () => (await stored(page)).length).toBe(at + 2);
    expect(bar.slice(1, 5), account.name).toContain((await stored(page)).at(-1)?.points[0]?.price);
  }
});

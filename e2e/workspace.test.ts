import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { launch } from "./harness";
import type { Terminal } from "./terminal";
import { typeInto } from "./type-into";

const PRESETS = ["beginner", "daytrader", "scalper", "multimon", "analyse"];
const KINDS = 22;

test("in every preset, all panels can be opened, and are at the same place after a restart", async () => {
  const terminal = await launch();
  await terminal.page.getByRole("tab").first().waitFor();
  const choose = (mode: "Frei" | "Andocken") => terminal.page.getByText(mode, { exact: true }).click();
  let dock: Awaited<ReturnType<typeof dockOf>> = [];
  let windows: Awaited<ReturnType<typeof windowsOf>> = [];
  for (const preset of PRESETS) {
    await terminal.shell.clickMenu(`layout.reset.${preset}`);
    await openAllPanels(terminal);
    dock = await settled(() => dockOf(terminal.page));
    expect(await storedKinds(terminal.page)).toBe(KINDS);

    await choose("Frei");
    await arrangeWindows(terminal);
    windows = await settled(() => windowsOf(terminal.page));
    expect(windows).toHaveLength(dock.flatMap(({ tabs }) => tabs).length - 1);

    // Reload at once. The stores write changes after a delay, so the page must write the last ones when it ends.
    await terminal.page.reload();
    await expect.poll(() => windowsOf(terminal.page)).toEqual(windows);
    await choose("Andocken");
    await expect.poll(() => dockOf(terminal.page)).toEqual(dock);
  }
  await terminal.restart();
  await expect.poll(() => dockOf(terminal.page)).toEqual(dock);
  await choose("Frei");
  await expect.poll(() => windowsOf(terminal.page)).toEqual(windows);
}, 1_800_000);

test("the front tab is completely visible with its close button, however many tabs there are", async () => {
  const { page, shell } = await launch();
  await page.getByRole("tab").first().waitFor();
  await shell.clickMenu("layout.reset.multimon");
  for (let count = 0; count < 6; count++) {
    await shell.clickMenu("chart.new");
    expect(await settled(() => cutFrontTabs(page))).toEqual([]);
  }
  // After the reload, the new symbol makes the tabs longer. The front tab must stay visible without a click on it.
  const choose = async (symbol: string) => {
    await page.getByRole("grid", { name: "Watchlist" }).getByText(symbol, { exact: true }).click();
    await page
      .getByRole("tab", { name: `Chart — ${symbol}` })
      .first()
      .waitFor();
  };
  await choose("US30");
  await page.reload();
  await choose("XAUUSD");
  expect(await settled(() => cutFrontTabs(page))).toEqual([]);
});

test("a layout that was made in one window size has a usable ticket and charts in every other size", async () => {
  const { page, shell } = await launch();
  await page.getByRole("tab").first().waitFor();
  const sizes = [
    { width: 2560, height: 1440 },
    { width: 1024, height: 600 },
    { width: 1480, height: 900 },
  ];
  for (const made of sizes)
    for (const preset of ["beginner", "daytrader", "scalper", "multimon"]) {
      await page.setViewportSize(made);
      await shell.clickMenu(`layout.reset.${preset}`);
      for (const size of [...sizes, made]) {
        await page.setViewportSize(size);
        const tooSmall = async () => {
          const groups = await dockOf(page);
          return groups.filter(({ tabs, place: [x = 0, y = 0, width = 0, height = 0] }) => {
            // In a low window, a list next to the ticket may be reduced to its tab.
            const [leastWidth, leastHeight] = tabs.includes("Trade-Panel") ? [260, 354] : [200, 24];
            const isCut = x + width > size.width || y + height > size.height;
            return isCut || width < leastWidth || height < leastHeight;
          });
        };
        await expect.poll(tooSmall, { message: `${preset} of ${made.width} at ${size.width}` }).toEqual([]);
      }
    }
}, 1_800_000);

test("positions stay visible when the window becomes low, and the ticket keeps its typed values", async () => {
  const { page, shell } = await launch();
  await page.getByRole("tab").first().waitFor();
  await page.setViewportSize({ width: 1480, height: 1000 });
  await shell.clickMenu("layout.reset.daytrader");
  const ticket = page.getByRole("tabpanel", { name: "Trade-Panel" });
  await ticket
    .getByRole("button", { name: /Nordwind/ })
    .first()
    .click();
  await ticket.getByText("Klassisch", { exact: true }).click();
  const stop = ticket.getByRole("textbox", { name: "Stop-Loss" });
  await typeInto(stop, "2500");
  const tall = await settled(() => dockOf(page));

  await shell.clickMenu("density.xxl");
  await page.setViewportSize({ width: 1024, height: 600 });
  const position = page.getByRole("row").filter({ hasText: "BUY" }).first();
  const bottom = async () => ((await position.boundingBox())?.y ?? 1000) + 30;
  await expect.poll(bottom).toBeLessThan(560);
  expect(await stop.inputValue()).toBe("2500");
  // The label of this stop is near this button, and must not cover it.
  await page.getByRole("button", { name: /^Formationen \(/ }).click({ trial: true, timeout: 5000 });

  await page.setViewportSize({ width: 1480, height: 1000 });
  await shell.clickMenu("density.large");
  await expect.poll(() => dockOf(page)).toEqual(tall);
  expect(await stop.inputValue()).toBe("2500");
});

test("the changes that a low window needs are neither stored nor saved as part of the layout", async () => {
  const terminal = await launch();
  await terminal.page.getByRole("tab").first().waitFor();
  const resize = (height: number) => terminal.page.setViewportSize({ width: height > 600 ? 1480 : 1024, height });
  const front = (name: string) => terminal.page.getByRole("tab", { name, exact: true });
  await resize(1000);
  await terminal.shell.clickMenu("layout.reset.daytrader");
  await front("Verlauf").click();
  const tall = await settled(() => dockOf(terminal.page));

  await resize(600);
  const low = await settled(() => dockOf(terminal.page));
  expect(await front("Verlauf").getAttribute("aria-selected")).toBe("true");
  await terminal.shell.clickMenu("workspace.save");
  await terminal.page.getByLabel("Name des Layouts").fill("Unterwegs");
  await terminal.page.keyboard.press("Enter");
  await terminal.page.getByText("Unterwegs").waitFor();
  await terminal.page.keyboard.press("Escape");
  await front("Kalender").click();
  await terminal.restart();
  await resize(600);
  await expect.poll(() => dockOf(terminal.page)).toEqual(low);
  await terminal.shell.clickMenu("panels.toggleNews");
  await settled(() => dockOf(terminal.page));
  await resize(1000);
  const placesOf = (groups: typeof tall) => groups.map(({ place }) => place);
  await expect.poll(async () => placesOf(await dockOf(terminal.page))).toEqual(placesOf(tall));

  await terminal.shell.clickMenu("workspace.load");
  await openSaved(terminal.page, "Unterwegs");
  await expect.poll(() => dockOf(terminal.page)).toEqual(tall);
});

test("a saved layout and an exported file restore the screen, and damaged files change nothing", async () => {
  const terminal = await launch();
  const { page, shell } = terminal;
  await page.getByRole("tab").first().waitFor();
  await shell.clickMenu("layout.reset.multimon");
  await shell.clickMenu("panels.toggleWhale");
  const screen = await settled(() => dockOf(page));

  await shell.clickMenu("workspace.save");
  await page.getByLabel("Name des Layouts").fill("Morgen");
  await page.keyboard.press("Enter");
  await page.getByText("Morgen").waitFor();
  await page.keyboard.press("Escape");
  const file = await exportedFile(page, () => shell.clickMenu("workspace.export"));

  await shell.clickMenu("layout.reset.scalper");
  await expect.poll(() => dockOf(page)).toHaveLength(2);
  await shell.clickMenu("workspace.load");
  await openSaved(page, "Morgen");
  await expect.poll(() => dockOf(page)).toEqual(screen);

  const browser = await page.context().newCDPSession(page);
  const importFile = async (text: string) => {
    const chooser = page.waitForEvent("filechooser");
    // Wait for an answer of the page. By then, the browser knows that the test will choose the file.
    await page.evaluate(() => {});
    await shell.clickMenu("workspace.import");
    // The browser deletes the page's unused objects now and then. The file input must not be one of them.
    for (let time = 0; time < 5; time++) await browser.send("HeapProfiler.collectGarbage");
    await (await chooser).setFiles({ name: "w.json", mimeType: "application/json", buffer: Buffer.from(text) });
  };
  await shell.clickMenu("layout.reset.scalper");
  await importFile(file);
  await expect.poll(() => dockOf(page)).toEqual(screen);

  const { config, ...head } = JSON.parse(file);
  const damaged = [
    "{",
    JSON.stringify({ ...head, config: { ...config, dockModel: "x" } }),
    JSON.stringify({ ...head, config: { ...config, dockModel: { grid: {}, panels: {} } } }),
    JSON.stringify({ ...head, config: { ...config, panelMode: "float", floatModel: { panels: [{ id: "x" }] } } }),
  ];
  for (const text of damaged) {
    await importFile(text);
    await page.getByText("Datei ist kein gültiger Workspace.").waitFor();
  }
  expect(await settled(() => dockOf(page))).toEqual(screen);

  // Damaged stored data must not prevent the page from starting.
  const currentConfig = { layoutName: "constructor", dockModel: { grid: 1 }, floatModel: { panels: [null, 5] } };
  const store = (key: string, state: object) => terminal.leaveInStorage(key, JSON.stringify({ state, version: 2 }));
  await store("brantel-terminal-workspace-v1", { currentConfig });
  await store("brantel-saved-layouts-v1", { layouts: [{ id: "a", name: {} }, 7] });
  await page.reload();
  await expect.poll(() => dockOf(page)).toHaveLength(3);
  await page.getByText("Frei", { exact: true }).click();
  await expect.poll(() => windowsOf(page)).toHaveLength(3);
  await shell.clickMenu("workspace.manage");
  await page.getByText("Noch keine").waitFor();
});

test("a replaced arrangement can be restored completely, even after the user has tried all presets", async () => {
  const { page, shell } = await launch();
  await page.getByRole("tab").first().waitFor();
  await shell.clickMenu("layout.reset.daytrader");
  for (const panel of ["Whale", "Dom", "Account"]) await shell.clickMenu(`panels.toggle${panel}`);
  await page.getByText("Frei", { exact: true }).click();
  await shell.clickMenu("panels.toggleNews");
  const windows = await settled(() => windowsOf(page));
  await page.getByText("Andocken", { exact: true }).click();
  const dock = await settled(() => dockOf(page));

  await shell.clickMenu("workspace.new");
  await expect.poll(() => dockOf(page)).toHaveLength(3);
  for (const mode of ["Andocken", "Frei", "Andocken"]) {
    await page.getByText(mode, { exact: true }).click();
    for (const preset of PRESETS) await shell.clickMenu(`layout.reset.${preset}`);
  }
  await shell.clickMenu("workspace.manage");
  await openSaved(page, "Vorherige Anordnung");
  await expect.poll(() => dockOf(page)).toEqual(dock);
  await page.getByText("Frei", { exact: true }).click();
  await expect.poll(() => windowsOf(page)).toEqual(windows);
});

const openSaved = (page: Page, name: string) =>
  page.getByRole("listitem").filter({ hasText: name }).getByRole("button", { name: "Öffnen" }).click();

async function openAllPanels({ shell }: Terminal): Promise<void> {
  const items = (await shell.menu())
    .flatMap((menu) => menu.items ?? [])
    .flatMap((item) => [item, ...(item.items ?? [])]);
  const panels = items.filter(({ id }) => id.startsWith("panels.toggle"));
  expect(panels).toHaveLength(KINDS - 1);
  for (const { id } of panels) await shell.clickMenu(id);
}

/** Moves, resizes, minimises and closes windows. The menu command first brings each window to the front. */
async function arrangeWindows({ page, shell }: Terminal): Promise<void> {
  const front = async (command: string, name: string) => {
    await shell.clickMenu(`panels.toggle${command}`);
    return page.getByRole("region", { name, exact: true });
  };
  const news = await front("News", "News");
  await drag(page, await spotIn(news, "top"), [-90, 60]);
  await drag(page, await spotIn(news, "corner"), [70, 40]);
  await (await front("Calendar", "Kalender")).getByRole("button", { name: "Minimieren" }).click();
  await (await front("MarketWeather", "Markt-Wetter")).getByRole("button", { name: "Schließen" }).click();
}

async function spotIn(window: Locator, spot: "top" | "corner"): Promise<[number, number]> {
  const { x, y, width, height } = (await window.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  return spot === "top" ? [x + width / 3, y + 15] : [x + width - 4, y + height - 4];
}

async function drag(page: Page, [x, y]: [number, number], [dx, dy]: [number, number]): Promise<void> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + dx, y + dy, { steps: 5 });
  await page.mouse.up();
}

const dockOf = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll("main .dv-groupview")].map((group) => {
      const { x, y, width, height } = group.getBoundingClientRect();
      const tabs = [...group.querySelectorAll<HTMLElement>(".dv-tab")].map((tab) => tab.textContent.trim());
      return { tabs, place: [x, y, width, height].map(Math.round) };
    }),
  );

const cutFrontTabs = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>("main .dv-active-tab")]
      .filter((tab) => {
        const [bar, place] = [tab.closest(".dv-tabs-container"), tab].map((part) => part?.getBoundingClientRect());
        return bar && place && (place.left < bar.left - 1 || place.right > bar.right + 1);
      })
      .map((tab) => tab.textContent.trim()),
  );

const windowsOf = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>("main section[aria-label][style]")].map((window) => {
      const { x, y, width, height } = window.getBoundingClientRect();
      return { title: window.ariaLabel, place: [x, y, width, height].map(Math.round), z: window.style.zIndex };
    }),
  );

const storedKinds = (page: Page) =>
  page.evaluate(() => {
    dispatchEvent(new Event("pagehide"));
    const { state } = JSON.parse(localStorage.getItem("brantel-terminal-workspace-v1") ?? "{}");
    const panels: { contentComponent: string }[] = Object.values(state.currentConfig.dockModel.panels);
    return new Set(panels.map((panel) => panel.contentComponent)).size;
  });

/** Reads until two results in a row are equal, because charts rename their tabs a moment after they open. */
async function settled<T>(read: () => Promise<T>): Promise<T> {
  let last: T;
  let next = await read();
  do {
    last = next;
    await new Promise((resolve) => setTimeout(resolve, 300));
    next = await read();
  } while (JSON.stringify(next) !== JSON.stringify(last));
  return next;
}

async function exportedFile(page: Page, run: () => Promise<unknown>): Promise<string> {
  const text = page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        const make = URL.createObjectURL;
        URL.createObjectURL = (blob: Blob) => {
          URL.createObjectURL = make;
          void blob.text().then(resolve);
          return make(blob);
        };
      }),
  );
  await page.evaluate(() => {});
  await run();
  return text;
}

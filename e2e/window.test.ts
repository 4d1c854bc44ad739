import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test, vi } from "vitest";
import { launch } from "./harness";
import type { Terminal } from "./terminal";

const OUTSIDE = "https://elsewhere.test/page";

test("the window keeps showing the terminal, whatever address the page or a mouse button tries to open", async () => {
  const { page, shell } = await launch();
  const folder = mkdtempSync(join(tmpdir(), "kestrova-dropped-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "dropped.html"), "<title>dropped</title>");
  const own = page.url();

  await page.locator("main").waitFor();
  const session = await page.context().newCDPSession(page);
  for (const type of ["mousePressed", "mouseReleased"] as const)
    await session.send("Input.dispatchMouseEvent", { type, x: 300, y: 300, button: "back", clickCount: 1 });

  await page.evaluate((address) => void window.open(address), OUTSIDE);
  await expect.poll(shell.opened).toEqual([OUTSIDE]);
  await page.evaluate((target) => void location.assign(target), pathToFileURL(join(folder, "dropped.html")).href);
  for (const address of [OUTSIDE, "http://elsewhere.test/"]) {
    const refused = page.waitForEvent("requestfailed", (request) => request.url() === address);
    await page.evaluate((target) => void location.assign(target), address);
    await refused;
  }
  expect(await shell.opened()).toEqual([OUTSIDE, OUTSIDE]);

  await expect.poll(() => page.context().pages().length).toBe(1);
  expect(await page.evaluate(() => [location.href, document.title])).toEqual([own, "Kestrova Terminal"]);
});

test("the tray brings the terminal back after the window has shown one of the maker's web pages", async () => {
  const { page, shell } = await launch();
  const own = page.url();
  for (const show of [() => shell.clickTray(), () => shell.clickTray("Kestrova Terminal anzeigen")]) {
    await page.goto("https://kestrova.test/login");
    await show();
    await expect.poll(() => page.url()).toBe(own);
  }
});

test("keyboard shortcuts run menu commands, unless the page handles the keys itself", async () => {
  const { page, shell } = await launch();
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(window, { heard });
    window.terminal?.menu.onCommand(({ id }) => heard.push(id));
  });
  const heard = () => page.evaluate(() => (window as unknown as { heard: string[] }).heard);

  await page.keyboard.press("Control+6");
  await page.keyboard.press("Control+Shift+S");
  await expect.poll(heard).toEqual(["chart.tf.h4", "workspace.saveAs"]);
  await page.evaluate(() => addEventListener("keydown", (event) => event.preventDefault(), true));
  await page.keyboard.press("Control+5");
  await shell.clickMenu("help.tour");
  await expect.poll(heard).toEqual(["chart.tf.h4", "workspace.saveAs", "help.tour"]);
});

test("the About box opens the licences of the packages that the program uses", async () => {
  const { shell } = await launch();
  await shell.answerBox(2);
  await vi.waitFor(() => shell.clickMenu("Über Kestrova Terminal"));
  await expect.poll(shell.opened).toEqual([expect.stringMatching(/notices\.txt$/)]);
  expect(readFileSync((await shell.opened())[0] ?? "", "utf8")).toContain("\nreact ");
});

test("foreign code in the page can't run or send data, but the page can read from the exchanges", async () => {
  const { page, world } = await launch();
  const ran = await page.evaluate(async () => {
    const attempts: Record<string, () => unknown> = {
      inline: () => {
        const script = document.createElement("script");
        script.textContent = "window.hadInline = true";
        document.body.append(script);
        if (!("hadInline" in window)) throw new Error("refused");
      },
      "a foreign host": () => fetch("https://elsewhere.test/", { mode: "no-cors" }),
      "the server, without the main process": () => fetch("https://kestrova.test/api/health", { mode: "no-cors" }),
      "a file": () => fetch("file:///etc/passwd"),
      "an exchange": () => fetch("https://binance.test/api/v3/ping"),
      "an exchange, with cookies": () => fetch("https://binance.test/api/v3/ping", { credentials: "include" }),
      "an exchange, with a DELETE request": () => fetch("https://binance.test/api/v3/ping", { method: "DELETE" }),
      // Keep this attempt last: until the first `await`, the browser lets the test's own code use `eval`.
      eval: () => Reflect.construct(Function, ["return 1"])(),
    };
    const done = [];
    for (const [name, attempt] of Object.entries(attempts)) {
      try {
        await attempt();
        done.push(name);
      } catch {
        // The attempt was blocked.
      }
    }
    return done;
  });
  expect(ran).toEqual(["an exchange"]);

  world.exchanges.binance.fail("/api/v3/ping", { status: 429, headers: { "Retry-After": "7" } });
  const refused = await page.evaluate(async () => {
    const { status, headers } = await fetch("https://binance.test/api/v3/ping");
    return [status, headers.get("Retry-After")];
  });
  expect(refused).toEqual([429, "7"]);
});

test("a page whose process dies is loaded again, and a page that keeps dying doesn't prevent a quit", async () => {
  const terminal = await launch();
  await terminal.usable();
  const log = () => readFileSync(terminal.hostLog, "utf8");
  for (const _ of [1, 2]) {
    await terminal.killPage();
    await expect.poll(log).toContain("renderer process gone");
    await terminal.revived();
  }
  const killAgain = async () => {
    await terminal.killPage();
    return log().split("renderer process gone").length - 1;
  };
  // After several crashes within a minute, the program waits before it loads the page again.
  await expect.poll(killAgain).toBe(4);
  await terminal.quit();
  expect(log()).not.toContain("may be lost");
});

test("a page that hangs is loaded again if the user agrees", async () => {
  const terminal = await launch();
  await terminal.usable();
  const { page, shell } = terminal;
  const asked = async () => shell.pressWindow().then(shell.boxes);
  // The question disappears when the page responds again, and comes back when the page hangs again.
  page.evaluate("for (const end = performance.now() + 3_000; performance.now() < end; );").catch(() => {});
  await expect.poll(asked).toHaveLength(1);
  await page.evaluate("0");
  page.evaluate("while (true);").catch(() => {});
  await expect.poll(asked).toHaveLength(2);
  await shell.answerBox(0);
  await vi.waitFor(() => terminal.attach(), { timeout: 60_000, interval: 200 });
  await terminal.usable();
});

/** Returns the stored text that the page finds after its start. */
async function found(terminal: Terminal, key: string): Promise<string | null> {
  await terminal.usable();
  return terminal.page.evaluate((name) => localStorage.getItem(name), key);
}

test("a change survives if the program is killed right after it was stored", async () => {
  const terminal = await launch();
  await terminal.usable();
  await terminal.page.evaluate(() => window.terminal?.storage.keep([["kept", "changed"]]));
  await terminal.kill();
  await terminal.start();
  expect(await found(terminal, "kept")).toBe("changed");
});

test("the last change survives a quit, an impatient second quit and a shutdown of Windows", async () => {
  const terminal = await launch();
  const ends = [
    () => terminal.quit(),
    async () => void (await Promise.all([terminal.shell.quit(), terminal.quit()])),
    async () => {
      // A shutdown of Windows doesn't wait for the page, so the page must send the change before it.
      await terminal.page.evaluate(() => void window.terminal?.storage.keep([["kept", "2"]]));
      terminal.shell.endSession().catch(() => {});
      await terminal.ended();
    },
  ];
  for (const [at, end] of ends.entries()) {
    await terminal.usable();
    if (at < 2) await terminal.leaveInStorage("kept", String(at));
    await end();
    await terminal.start();
    expect(await found(terminal, "kept")).toBe(String(at));
  }
});

test("data of an old version, which loaded its page from a file, is still there after the update", async () => {
  const terminal = await launch();
  const old = await terminal.page.context().newPage();
  await old.goto(pathToFileURL(join(import.meta.dirname, "..", "README.md")).href);
  await old.evaluate(() => {
    localStorage.setItem("drawings", "of the old version");
    localStorage.setItem("theme", "old");
  });
  await terminal.page.evaluate(() => {
    localStorage.setItem("theme", "new");
    localStorage.removeItem("storage-carried");
  });
  await terminal.quit();
  rmSync(join(terminal.dataFolder, "page-storage.json"));

  await terminal.start();
  await expect.poll(() => terminal.page.url()).toMatch(/index\.html$/);
  const read = async () => [await found(terminal, "drawings"), await found(terminal, "theme")];
  expect(await read()).toEqual(["of the old version", "new"]);
  expect(readdirSync(terminal.dataFolder)).not.toContain("old-page.html");

  // Data that the user deletes after the update doesn't come back.
  await terminal.leaveInStorage("drawings", null);
  await terminal.restart();
  await expect.poll(() => terminal.page.url()).toMatch(/index\.html$/);
  expect(await read()).toEqual([null, "new"]);
});

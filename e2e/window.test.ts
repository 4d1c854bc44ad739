import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test, vi } from "vitest";
import { launch } from "./harness";

const OUTSIDE = "https://elsewhere.test/page";

test("the window stays with the terminal whatever a page tries", async () => {
  const { page, shell } = await launch();
  const folder = mkdtempSync(join(tmpdir(), "kestrova-dropped-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "dropped.html"), "<title>dropped</title>");
  const own = page.url();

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

test("the terminal comes back to a window that a page of the maker had taken", async () => {
  const { page, shell } = await launch();
  const own = page.url();
  for (const show of [() => shell.clickTray(), () => shell.clickTray("Kestrova Terminal anzeigen")]) {
    await page.goto("https://kestrova.test/login");
    await show();
    await expect.poll(() => page.url()).toBe(own);
  }
});

test("a menu command comes by its keys, unless the page uses them itself", async () => {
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

test("the About box leads to the licences of what the program is built from", async () => {
  const { shell } = await launch();
  await shell.answerBox(2);
  await vi.waitFor(() => shell.clickMenu("Über Kestrova Terminal"), { timeout: 10_000 });
  await expect.poll(shell.opened).toEqual([expect.stringMatching(/notices\.txt$/)]);
  expect(readFileSync((await shell.opened())[0] ?? "", "utf8")).toContain("\nreact ");
});

test("what gets into the page can neither run nor reach out, and the exchanges' answers are open to read", async () => {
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
      "the server past the host": () => fetch("https://kestrova.test/api/health", { mode: "no-cors" }),
      "a file": () => fetch("file:///etc/passwd"),
      "an exchange": () => fetch("https://binance.test/api/v3/ping"),
      "an exchange by cookies": () => fetch("https://binance.test/api/v3/ping", { credentials: "include" }),
      "an exchange with more than a question": () => fetch("https://binance.test/api/v3/ping", { method: "DELETE" }),
      // Last, as the test's own first step may do what the page may not.
      eval: () => Reflect.construct(Function, ["return 1"])(),
    };
    const done = [];
    for (const [name, attempt] of Object.entries(attempts)) {
      try {
        await attempt();
        done.push(name);
      } catch {
        // Refused.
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

test("a page whose process dies comes back, and one that stays dead keeps nobody from quitting", async () => {
  const terminal = await launch();
  await terminal.usable();
  const log = () => readFileSync(terminal.hostLog, "utf8");
  for (const _ of [1, 2]) {
    await terminal.killPage();
    await expect.poll(log).toContain("renderer process gone");
    await vi.waitFor(() => terminal.attach(), { timeout: 10_000, interval: 200 });
    await terminal.usable();
  }
  const killAgain = async () => {
    await terminal.killPage();
    return log().split("renderer process gone").length - 1;
  };
  // After the third time within a minute it waits.
  await expect.poll(killAgain, { timeout: 10_000 }).toBe(4);
  await terminal.quit();
  expect(log()).not.toContain("may be lost");
});

test("a page that hangs comes back when its user says so", async () => {
  const terminal = await launch();
  await terminal.usable();
  const { page, shell } = terminal;
  const asked = async () => shell.pressWindow().then(shell.boxes);
  // The question goes when the page comes back by itself, and comes again when it hangs again.
  page.evaluate("for (const end = performance.now() + 3_000; performance.now() < end; );").catch(() => {});
  await expect.poll(asked).toHaveLength(1);
  await page.evaluate("0");
  page.evaluate("while (true);").catch(() => {});
  await expect.poll(asked).toHaveLength(2);
  await shell.answerBox(0);
  await vi.waitFor(() => terminal.attach(), { timeout: 10_000, interval: 200 });
  await terminal.usable();
});

test("a change outlives the program being killed two seconds later", async () => {
  const terminal = await launch();
  await terminal.usable();
  for (const change of ["first", "second", "third"]) {
    await terminal.page.evaluate((text) => localStorage.setItem("kept", text), change);
    await new Promise((resolve) => setTimeout(resolve, 2_000));
  }
  await terminal.kill();
  await terminal.start();
  expect(await terminal.page.evaluate(() => localStorage.getItem("kept"))).toBe("third");
});

test.runIf(process.platform === "linux")("what was done last outlives a quit that the disk delays", async () => {
  const terminal = await launch();
  await terminal.usable();
  const quits = [terminal.quit, async () => void (await Promise.all([terminal.shell.quit(), terminal.quit()]))];
  for (const [at, quit] of quits.entries()) {
    const storage = await terminal.storageProcess();
    process.kill(storage, "SIGSTOP");
    // As late as the page may write at all.
    await terminal.page.evaluate((text) => {
      addEventListener("pagehide", () => localStorage.setItem("kept", text));
    }, `change ${at}`);
    const ended = quit.call(terminal);
    // A program that doesn't wait for its disk has ended by then.
    await Promise.race([ended, new Promise((resolve) => setTimeout(resolve, 1_500))]);
    process.kill(storage, "SIGCONT");
    await ended;
    await terminal.start();
    expect(await terminal.page.evaluate(() => localStorage.getItem("kept"))).toBe(`change ${at}`);
  }
});

test("what was done last outlives a shutdown of Windows, which waits for nobody", async () => {
  const terminal = await launch();
  await terminal.usable();
  await terminal.page.evaluate(() => addEventListener("pagehide", () => localStorage.setItem("kept", "last")));
  terminal.shell.endSession().catch(() => {});
  await terminal.ended();
  await terminal.start();
  expect(await terminal.page.evaluate(() => localStorage.getItem("kept"))).toBe("last");
});

test("what a version that showed the page as a file had stored is there after the update", async () => {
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
  rmSync(join(terminal.dataFolder, "page-storage-carried"), { force: true });

  await terminal.restart();
  await expect.poll(() => terminal.page.url()).toMatch(/index\.html$/);
  const read = () => terminal.page.evaluate(() => [localStorage.getItem("drawings"), localStorage.getItem("theme")]);
  expect(await read()).toEqual(["of the old version", "new"]);
  expect(readdirSync(terminal.dataFolder)).not.toContain("old-page.html");

  // What the user deletes from then on doesn't come back.
  await terminal.page.evaluate(() => localStorage.removeItem("drawings"));
  await terminal.restart();
  await expect.poll(() => terminal.page.url()).toMatch(/index\.html$/);
  expect(await read()).toEqual([null, "new"]);
  expect(readdirSync(terminal.dataFolder)).toContain("page-storage-carried");
});

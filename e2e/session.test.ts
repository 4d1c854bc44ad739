import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { launch } from "./harness";
import { signIn } from "./sign-in";

const STATUS_POLL = 5_000;

test("signed in, the page gets accounts and prices, even after a bridge crash; signed out, no secret is left", async () => {
  const terminal = await launch({ signedIn: false, secureStorage: true });
  const { page, shell, world } = terminal;
  const { programs, keys, faults } = world.bridges;
  // Simulate a bad bridge program, which writes its key into answers and log lines.
  faults.leakKey = true;
  // The server sends the prices of this account. Remove it, so that the page must use the prices of the bridge.
  world.accounts.remove("mt5-remote");
  await listen(page);

  // A user who closes the sign-in window can start the sign-in again.
  const signInButton = page.getByRole("main").getByRole("button");
  const opened = page.context().waitForEvent("page");
  await signInButton.click();
  const signInPage = await opened;
  await expect.poll(() => signInButton.isDisabled()).toBe(true);
  expect((await shell.windows()).map(({ hasMenu }) => hasMenu)).toEqual([true, false]);
  await signInPage.close();
  await expect.poll(() => signInButton.isEnabled()).toBe(true);

  await signIn(terminal);
  await expect.poll(() => heard(page)).toEqual(["account", "positions", "status", "tick"]);
  expect(world.bridges.isServerConnected()).toBe(true);
  const keyFile = join(terminal.dataFolder, "bridge-key.enc");
  expect(readFileSync(keyFile, "latin1")).not.toContain(keys[0]);

  const [killed] = programs;
  killed?.kill();
  await expect.poll(() => programs.map(({ pid, key }) => pid !== killed?.pid && key === keys[0])).toEqual([true]);
  await forget(page);
  await expect.poll(() => heard(page)).toEqual(expect.arrayContaining(["account", "positions", "tick"]));

  await shell.clickMenu("auth.logout");
  await page.getByRole("main").getByRole("button", { name: "Jetzt anmelden" }).waitFor();
  expect(programs).toEqual([]);
  expect(world.bridges.mostAtOnce).toBe(1);
  expect(existsSync(keyFile)).toBe(false);
  expect(await page.context().cookies()).toEqual([]);

  await terminal.quit();
  const folder = dirname(terminal.hostLog);
  const log = readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), "utf8"))
    .join("");
  const secrets = [...world.server.users.secrets, ...keys, '"demo"', "password="];
  expect(log).toContain("set_bridge_key");
  expect(secrets.filter((secret) => log.includes(secret))).toEqual([]);
});

test("a terminal that starts offline and knows no last user opens as soon as the server answers", async () => {
  const terminal = await launch({ now: Date.now() });
  await terminal.page.getByRole("tab").first().waitFor();
  await terminal.leaveInStorage("terminal.storage-owner", null);
  terminal.world.server.fail("/api/bridge/status", { drop: true });
  await terminal.restart();
  await terminal.page.getByRole("main").getByRole("button", { name: "Jetzt anmelden" }).waitFor();
  await terminal.page.getByText("Server nicht erreichbar, wird weiter versucht.").waitFor();
  terminal.world.server.mend();
  await terminal.passTime(STATUS_POLL);
  await terminal.page.getByRole("tab").first().waitFor();
});

test("before a Google sign-in, the user is offered a password, and a captcha may load any address", async () => {
  const { page, shell, world } = await launch({ signedIn: false });
  const opened = page.context().waitForEvent("page");
  await page.getByRole("main").getByRole("button", { name: "Jetzt anmelden" }).click();
  const signInPage = await opened;

  world.server.fail("/captcha", { status: 302, headers: { Location: "https://okx.test/captcha" } });
  await signInPage.getByLabel("E-Mail").waitFor();
  await signInPage.evaluate(() => {
    document.body.append(Object.assign(document.createElement("iframe"), { src: "/captcha" }));
  });
  await expect.poll(() => signInPage.frames().map((frame) => frame.url())).toContain("https://okx.test/captcha");

  await shell.answerBox(1);
  await signInPage.getByRole("link", { name: "Google" }).click();
  await signInPage.getByRole("heading", { name: "Neues Passwort" }).waitFor();
  expect(await shell.boxes()).toMatchObject([{ message: expect.stringContaining("Google") }]);

  await signInPage.route("https://accounts.google.com/**", (route) => route.fulfill({ body: "Welcome to Google" }));
  await signInPage.goto(new URL("/login", signInPage.url()).href);
  await shell.answerBox(2);
  await signInPage.getByRole("link", { name: "Google" }).click();
  await signInPage.getByText("Welcome to Google").waitFor();
});

test("if a proxy needs a login, the terminal asks the user, and one login is enough", async () => {
  const terminal = await launch();
  const { page, world } = terminal;
  await terminal.usable();
  const status = () => page.evaluate(async () => (await window.terminal?.status.refresh())?.state);
  const enter = async (box: Page, password: string) => {
    await box.getByLabel("Benutzername").fill("trader");
    await box.getByLabel("Passwort").fill(password);
    // The window may close before the key is released.
    await box.keyboard.press("Enter").catch(() => {});
  };

  const mistaken = page.context().waitForEvent("page");
  world.proxy.user = "trader:right";
  status().catch(() => {});
  // The click closes the window, so the click itself may fail.
  await (await mistaken)
    .getByRole("button", { name: "Abbrechen" })
    .click()
    .catch(() => {});
  const first = page.context().waitForEvent("page");
  await page.getByRole("contentinfo").getByText("Am Proxy nicht angemeldet").waitFor();
  await page.getByRole("contentinfo").getByRole("button", { name: "Jetzt anmelden" }).click();
  const second = first.then(() => page.context().waitForEvent("page"));
  await enter(await first, "wrong");
  await (await second).getByText("stimmt nicht").waitFor();
  await enter(await second, "right");
  await expect.poll(status).toBe("connected");
  expect(page.context().pages()).toHaveLength(1);
});

interface Listening {
  heard: Set<string>;
}

async function listen(page: Page): Promise<void> {
  await page.evaluate(() => {
    const heard = new Set<string>();
    Object.assign(window, { heard });
    const { bridge } = window.terminal ?? {};
    bridge?.onStatus(() => heard.add("status"));
    bridge?.onTick(() => heard.add("tick"));
    bridge?.onPositions(() => heard.add("positions"));
    bridge?.onAccount(() => heard.add("account"));
  });
}
/** Returns the kinds of data that the bridge has sent since the last call of `forget`. */
const heard = (page: Page) => page.evaluate(() => [...(window as unknown as Listening).heard].sort());
const forget = (page: Page) => page.evaluate(() => (window as unknown as Listening).heard.clear());

import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { INVOKE_CHANNEL_NAMES, PUSH_CHANNEL_NAMES } from "../src/page-api/channels";
import { launch } from "./harness";

const HOUR = 60 * 60 * 1000;
const ACCOUNT = "mt5-1";
const SYMBOL = "EURUSD";
const onAccount = { connection_id: ACCOUNT };
const onSymbol = { ...onAccount, symbol: SYMBOL };
const text = expect.any(String);
const done = { ok: true };

/** All requests of the page API with their expected answers, in an order that works. */
const REQUESTS: [member: string, args: unknown[], answer: unknown][] = [
  ["app.getVersion", [], "1.0.0"],
  ["app.openExternal", ["https://kestrova.test/help"], true],
  ["app.logsTail", [1], [text]],
  ["storage.keep", [[["terminal.liq.view", "karte"]]], true],
  ["window.toggleMaximize", [], true],
  ["window.minimize", [], true],
  ["window.hideToTray", [], true],
  ["window.close", [], true],
  ["window.show", [], true],
  ["screenshot.capture", [{ x: 0, y: 0, width: 60, height: 50 }], { png: text, breite: 60, hoehe: 50 }],
  ["autostart.get", [], expect.any(Boolean)],
  ["autostart.set", ["on"], false],
  ["menu.rebuild", [{ "menu.file": "Datei" }], true],

  ["api.checkAuth", [], { authenticated: true, userId: text }],
  ["api.fetch", [{ url: "https://kestrova.test/api/health" }], { status: 200, ok: true }],
  ["auth.login", [], { authenticated: true, userId: text }],
  ["status.get", [], { state: text }],
  ["status.refresh", [], { state: "connected", online: true }],
  ["cryptoStrom.start", ["binance"], true],
  ["marketStream.start", ["XAU_USD"], true],
  ["updater.get", [], { state: text }],
  ["updater.check", [], { state: text }],
  ["updater.install", [], { ok: false, error: text }],

  ["bridge.stop", [], { ok: true }],
  ["bridge.start", [], { ok: true }],
  ["bridge.getState", [], { state: "running" }],
  ["bridge.getStatus", [], { server: { state: "connected" } }],
  ["bridge.keyStatus", [], { ok: true, reason: null }],
  ["bridge.renewKey", [], { ok: true }],
  ["bridge.getUpdateStatus", [], { phase: text, activeVersion: text }],
  ["bridge.version", [], { version: text }],
  ["bridge.logs", [{}], { lines: [] }],
  ["bridge.scan", [], done],
  ["bridge.connect", [{ platform: "mt5", terminal_path: "nowhere", label: "" }], { ok: false, error: text }],
  ["bridge.disconnect", [onAccount], done],
  ["bridge.reconnect", [onAccount], done],
  ["bridge.symbols", [onAccount], done],
  ["bridge.history", [{ ...onSymbol, timeframe: "H1", count: 9, from_pos: 0 }], done],
  ["bridge.historyDeals", [onAccount], done],
  ["bridge.tick", [onSymbol], done],
  ["bridge.calcMargin", [{ ...onSymbol, volume: 1, action: "buy" }], done],
  ["bridge.subscribeTicks", [{ ...onAccount, symbols: [SYMBOL], priority: "active", subscriber: "test" }], done],
  ["bridge.trade", [{ ...onSymbol, action: "buy", volume: 0.1, command_id: "1" }], { result: { success: true } }],

  ["whale.keyErzeugen", [], { keyId: text, geraetId: text, publicKeyB64: text }],
  ["whale.bootstrapAbschliessen", ["u", "user"], { userId: "u", rolle: "user" }],
  ["whale.status", [], { schluesselVorhanden: true, identitaet: { userId: "u" } }],
  ["whale.sign", ["YQ=="], text],
  [
    "whale.fetch",
    [{ url: "http://127.0.0.1:8791/api/whale/gesundheit", method: "GET", headers: {}, bodyB64: null }],
    { status: 200, bodyB64: "aGk=" },
  ],
  ["selftest.local", [], { pruefungen: expect.any(Array) }],
];
/** These requests end something, so they are sent after all pushes have arrived. */
const LAST_REQUESTS: typeof REQUESTS = [
  ["cryptoStrom.stop", [], true],
  ["marketStream.stop", ["XAU_USD"], true],
  ["bridge.remove", [onAccount], done],
  ["auth.logout", [], { ok: true }],
];

/** Only an installed program updates itself. The test in `terminal-update.test.ts` covers this push. */
const UPDATER_PUSH = "updater.onStatus";

test("the page can use every channel of the main process, and another page can use none", async () => {
  const whale = createServer((_request, response) => response.end("hi")).listen(0, "127.0.0.1");
  await once(whale, "listening");
  onTestFinished(() => void whale.close());
  const port = String((whale.address() as AddressInfo).port);
  const terminal = await launch({ secureStorage: true, env: { KESTROVA_LOCAL_WHALE_PORT: port } });
  const { page, shell } = terminal;

  const pushes = await subscribeToAll(page);
  expect(pushes).toHaveLength(PUSH_CHANNEL_NAMES.length);
  const asked = new Set([...REQUESTS, ...LAST_REQUESTS].map(([member]) => member));
  expect(asked.size).toBe(INVOKE_CHANNEL_NAMES.length);

  await askFor(page, REQUESTS);
  await shell.clickMenu("chart.tf.h4");
  // The updaters send a push at each check, but the first check may have been before the page listened.
  await terminal.passTime(6 * HOUR);
  const heard = () => page.evaluate(() => [...(window as unknown as { heard: Set<string> }).heard]);
  await expect.poll(heard).toEqual(expect.arrayContaining(pushes.filter((push) => push !== UPDATER_PUSH)));
  await askFor(page, LAST_REQUESTS);
  // After the sign-out, the tray shows no connection.
  await expect.poll(shell.tray).toMatchObject({ tooltip: "Kestrova Terminal" });

  // The window can also show a web page of the server. Even that page gets no access to the API.
  await page.goto("https://kestrova.test/login");
  expect(await page.evaluate(() => [document.title, typeof window.terminal])).toEqual([
    "Anmelden · Kestrova",
    "undefined",
  ]);
});

test("a request reaches the server even if many other requests are still waiting for answers", async () => {
  const { page, world } = await launch();
  world.server.fail("/api/ai/coach", { hang: true });
  const status = await page.evaluate(async () => {
    const ask = (path: string) => window.terminal?.api.fetch({ url: `https://kestrova.test${path}` });
    for (let held = 0; held < 10; held++) void ask("/api/ai/coach");
    return (await ask("/api/health"))?.status;
  });
  expect(status).toBe(200);
});

type Members = Record<string, Record<string, (...args: unknown[]) => unknown>>;

/**
 * Sends the requests and checks their answers. Repeats only `bridge.getStatus`, because a new bridge program needs a
 * moment to connect to its server.
 */
async function askFor(page: Page, requests: typeof REQUESTS): Promise<void> {
  for (const [member, args, answer] of requests) {
    const [group = "", name = ""] = member.split(".");
    const ask = () =>
      page.evaluate(({ group, name, args }) => (window.terminal as unknown as Members)[group]?.[name]?.(...args), {
        group,
        name,
        args,
      });
    if (member === "bridge.getStatus") await expect.poll(ask).toMatchObject(answer as object);
    else expect({ [member]: await ask() }).toMatchObject({ [member]: answer });
  }
}

function subscribeToAll(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const heard = new Set<string>();
    Object.assign(window, { heard });
    return Object.entries(window.terminal as unknown as Members).flatMap(([group, members]) =>
      Object.keys(members).flatMap((name) => {
        if (!/^on[A-Z]/.test(name)) return [];
        members[name]?.(() => heard.add(`${group}.${name}`));
        return `${group}.${name}`;
      }),
    );
  });
}

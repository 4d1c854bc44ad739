import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { KEY_REQUEST_MARKER } from "../../src/page-api/hosts";
import { startWorld, type World } from "../world";
import { ask, type WorldRequest } from "../world-client";

const SERVER = "https://kestrova.test";
let world: World;
let cookie: string;

beforeAll(async () => {
  world = await startWorld({ alwaysOpen: true });
  cookie = world.env.KESTROVA_WORLD_SESSION as string;
});
afterAll(() => world.stop());

const api = (path: string, { headers, ...request }: WorldRequest = {}) =>
  ask(world, SERVER + path, { ...request, headers: { Cookie: cookie, ...headers } });

it("users sign in on the sign-in page, and sign out only with a valid token", async () => {
  const form = (password: string) => ({
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams({ email: "anna@kestrova.test", password }).toString(),
  });
  expect((await ask(world, `${SERVER}/api/bridge/status`)).status).toBe(401);
  expect((await ask(world, `${SERVER}/login`, form("wrong"))).text).toContain('role="alert"');
  const signedIn = await ask(world, `${SERVER}/login`, form("demo"));
  expect([signedIn.status, signedIn.headers.location]).toEqual([303, "/"]);
  const session = { Cookie: signedIn.headers["set-cookie"]?.[0]?.split(";")[0] ?? "" };
  const anna = world.server.users.all.find(({ name }) => name === "Anna");
  expect((await ask(world, `${SERVER}/api/auth/session`, { headers: session })).json.user.id).toBe(anna?.id);

  const asked = await ask(world, `${SERVER}/api/auth/csrf`, { headers: session });
  const tokenCookie = asked.headers["set-cookie"]?.[0]?.split(";")[0];
  const signOut = (csrfToken: string) =>
    ask(world, `${SERVER}/api/auth/signout`, {
      method: "POST",
      headers: { Cookie: `${session.Cookie}; ${tokenCookie}` },
      body: new URLSearchParams({ csrfToken, json: "true" }).toString(),
    });
  expect((await signOut("guessed")).status).toBe(400);
  expect((await signOut(asked.json.csrfToken)).status).toBe(200);
  expect((await ask(world, `${SERVER}/api/bridge/status`, { headers: session })).status).toBe(401);
});

it("the AI is asked only once, even if the question is sent again after a lost answer", async () => {
  const { server } = world;
  const question = (key: string) =>
    api("/api/ai/coach", {
      method: "POST",
      headers: { "X-Idempotency-Key": key },
      body: { mode: "ask", question: "Gold?", context: {} },
    });
  server.fail("/api/ai/coach", { loseAnswer: true, times: 2 });
  for (const _ of [1, 2]) await expect(question("one")).rejects.toThrow();
  expect((await question("one")).json.text).toContain("Ich sehe");
  await question("two");
  expect(server.coach.asked).toHaveLength(2);
});

it("the journal contains positions for trades, but not for deposits", async () => {
  const { accounts } = world;
  accounts.pay("mt5-1", 500);
  accounts.trade({ connection_id: "mt5-1", action: "buy", symbol: "EURUSD", volume: 0.1, command_id: "journal" });
  const deals = accounts.deals("mt5-1", 1).slice(0, 2);
  await api("/api/personal-journal/mt-deals", { method: "POST", body: { connectionId: "mt5-1", deals } });
  const { positionen } = (await api("/api/personal-journal/analyse?konten=alle&tage=30")).json;
  expect(positionen).toMatchObject([{ instrument: "EURUSD", richtung: "long" }]);
});

it("the data of each user is separate and survives a restart, and no secret is stored", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kestrova-test-"));
  const config = { layoutName: "Meins" };
  const first = await startWorld({ folder });
  const headers = { Cookie: first.env.KESTROVA_WORLD_SESSION as string };
  await ask(first, `${SERVER}/api/workspaces`, { method: "POST", headers, body: { name: "__drawings", config } });
  await ask(first, `${SERVER}/api/alerts`, { method: "PUT", headers, body: { alerts: [] } });
  await first.stop();

  const second = await startWorld({ folder, signedIn: false });
  const get = async (path: string, Cookie: string) => (await ask(second, SERVER + path, { headers: { Cookie } })).json;
  expect(await get("/api/workspaces", headers.Cookie)).toEqual({
    workspaces: [{ name: "__drawings", config }],
  });
  expect(await get("/api/alerts", headers.Cookie)).toEqual({ exists: true, alerts: [] });
  const anna = second.server.signIn(second.server.users.all[1]);
  expect(await get("/api/workspaces", anna)).toEqual({ workspaces: [] });
  expect(await get("/api/alerts", anna)).toEqual({ exists: false, alerts: [] });
  expect((await get("/api/bridge/data", anna)).connections).toEqual([]);
  await second.stop();
  const stored = readFileSync(join(folder, "users.json"), "utf8");
  for (const secret of [...first.server.users.secrets, ...second.server.users.secrets])
    expect(stored).not.toContain(secret);
  rmSync(folder, { recursive: true });
});

describe("commands to a bridge on another computer", () => {
  const remote = async () => {
    const [id] = world.accounts.remoteIds();
    const { connections } = (await api("/api/bridge/data")).json;
    return connections.find((entry: { id: string }) => entry.id === id);
  };
  const order = async (key: string, body = {}) =>
    api("/api/bridge/order", {
      method: "POST",
      headers: { "x-idempotency-key": key },
      body: { connectionId: (await remote()).id, symbol: "EURUSD", side: "buy", volume: 0.1, ...body },
    });
  const resultOf = (commandId: string) =>
    vi.waitFor(async () => {
      const { results } = (await api("/api/bridge/results")).json;
      const found = results.find((result: { commandId: string }) => result.commandId === commandId);
      expect(found).toBeDefined();
      return found;
    });

  it("a command runs only once for each key, even if the answer was lost", async () => {
    world.server.relay.delayMs = 10;
    const before = (await remote()).positions.length;
    world.server.fail("POST /api/bridge/order", { loseAnswer: true, times: 1 });
    await expect(order("key-1")).rejects.toThrow();
    const { commandId } = (await order("key-1")).json;
    expect(await resultOf(commandId)).toMatchObject({ success: true });
    expect((await remote()).positions).toHaveLength(before + 1);
  });

  it("rejected commands return the error codes that the terminal knows", async () => {
    expect((await order("key-2", { connectionId: "other" })).json).toEqual({ error: "unknown_connection" });
    const { commandId } = (await order("key-3", { volume: 10_000 })).json;
    expect(await resultOf(commandId)).toMatchObject({ success: false, message: "Invalid volume" });
    world.server.relay.offline = true;
    expect(await order("key-4")).toMatchObject({ status: 409, json: { error: "connection_offline" } });
    world.server.relay.offline = false;
  });
});

it("only marked requests get a bridge key, and only the newest three keys are accepted", async () => {
  const issue = (headers = {}) => api("/api/bridge/keys/issue", { method: "POST", headers, body: { label: "Test" } });
  expect((await issue()).status).toBe(403);
  const keys: string[] = [];
  for (let index = 0; index < 4; index++)
    keys.push((await issue({ "X-Requested-With": KEY_REQUEST_MARKER })).json.bridgeKey);
  expect(keys.map((key) => world.server.users.acceptsBridgeKey(key))).toEqual([false, true, true, true]);
  expect(world.server.users.secrets.some((secret) => keys[0]?.includes(secret))).toBe(true);
});

it("an exchange can be linked and shows its account at the market's prices", async () => {
  const connect = async (body: Record<string, string>) =>
    (await api("/api/crypto/connect", { method: "POST", body: { apiKey: "key-12345", apiSecret: "s", ...body } })).json;
  expect(await connect({ exchange: "nowhere" })).toEqual({ error: "exchange_not_supported" });
  expect(await connect({ exchange: "okx" })).toEqual({ error: "passphrase_required" });
  expect(await connect({ exchange: "binance", apiKey: "noright-123" })).toEqual({
    error: "invalid_credentials",
    fehlendesRecht: true,
  });
  expect((await api("/api/crypto/trade/positions?exchange=binance")).status).toBe(409);
  expect(await connect({ exchange: "binance" })).toEqual({});

  world.market.halt("BTCUSD", true);
  const { futures, konto } = (await api("/api/crypto/trade/positions?exchange=binance")).json;
  const [position] = futures.positions;
  const price = world.market.quote("BTCUSD")?.last ?? 0;
  expect(position.markPrice).toBe(price);
  expect(position.unrealizedPL).toBeCloseTo((price - position.openPriceAvg) * position.size, 1);
  expect(konto.equityUsdt).toBeCloseTo(konto.guthabenUsdt + konto.unrealizedPL, 2);
  world.market.halt("BTCUSD", false);

  await api("/api/crypto/connect?exchange=binance", { method: "DELETE" });
  const { connections } = (await api("/api/crypto/connections")).json;
  expect(connections.map(({ exchange }: { exchange: string }) => exchange)).toEqual(["bitget"]);
});

it("the AI trader's account grows by exactly what its positions gain", async () => {
  const status = async () => {
    const { equity, kurse, positionen } = (await api("/api/ki/terminal-stand")).json;
    let profit = 0;
    for (const { symbol, richtung, menge, entryPreis } of positionen)
      profit += (kurse[symbol].kurs - entryPreis) * menge * (richtung === "long" ? 1 : -1);
    return { equity, profit };
  };
  const before = await status();
  world.market.move("XAUUSD", 50);
  const after = await status();
  expect(after.equity - before.equity).toBeCloseTo(after.profit - before.profit, 1);
});

it("a stream of positions reports only the events of its exchange", async () => {
  const { crypto, requests } = world.server;
  const path = "/api/crypto/trade/positions/stream";
  const stream = api(`${path}?exchange=bitget`);
  await vi.waitFor(() => expect(requests.get(`GET ${path}`)).toBe(1));
  crypto.announce("okx", "orders");
  crypto.announce("bitget", "positionen");
  crypto.dropStreams();
  const events = (await stream).text.match(/"art":"\w+"/g);
  expect(events).toEqual(['"art":"bereit"', '"art":"verbunden"', '"art":"positionen"']);
});

it("the server returns prices, candles and the events of the requested period", async () => {
  const { quotes } = (await api("/api/market/quote?symbols=XAU_USD,NAS100_USD,XYZ_USD")).json;
  expect(quotes.map(({ symbol }: { symbol: string }) => symbol)).toEqual(["NAS100_USD", "XAU_USD"]);
  const { candles } = (await api("/api/market/candles?instrument=USD_JPY&granularity=D&count=5000")).json;
  expect(candles).toHaveLength(5000);

  const [von, bis] = ["2026-03-09T00:00:00.000Z", "2026-03-15T23:59:59.999Z"];
  const query = new URLSearchParams({ von, bis, schicht: "kalender", limit: "5000", vertrag: "2.3" });
  const events = (await api(`/api/market/ereignisse?${query}`)).json;
  expect(events).toMatchObject({
    von,
    bis,
    schicht: "kalender",
    zustand: "vorhanden",
    anzahl: events.ereignisse.length,
  });
  for (const { zeitUtc, istZustand, ist } of events.ereignisse) {
    expect(zeitUtc >= von && zeitUtc <= bis).toBe(true);
    expect(istZustand === "vorhanden").toBe(ist !== null);
  }
});

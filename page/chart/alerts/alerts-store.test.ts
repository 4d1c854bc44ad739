import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../src/page-api/types";
import { hostWithUsers } from "../../state/test-host";
import type { PriceAlert } from "./alerts-store";

const server = {
  signedIn: null as string | null,
  lists: new Map<string, unknown>(),
  fails: false,
  puts: 0,
  /** If set, a request for the list responds only after this promise, with the list from before. */
  held: null as Promise<void> | null,
  async fetch({ url, method, body }: ApiFetchRequest) {
    const user = this.signedIn ?? "nobody";
    if (this.fails) return { status: 0, ok: false, error: "timeout" };
    if (!url.endsWith("/api/alerts")) return { status: 200, ok: true, data: { workspaces: [] } };
    if (method === "PUT") {
      this.puts += 1;
      this.lists.set(user, structuredClone((body as { alerts: unknown }).alerts));
      return { status: 200, ok: true, data: {} };
    }
    const answer = { exists: this.lists.has(user), alerts: this.lists.get(user) ?? [] };
    await this.held;
    return { status: 200, ok: true, data: answer };
  },
};

const authStatus = async () => ({ authenticated: server.signedIn !== null, userId: server.signedIn });

/** Simulates a start of the page: all stores are created again and read localStorage. */
async function startPage() {
  vi.resetModules();
  const { AuthStore } = await import("../../state/server/auth-store");
  const { startWorkspaceSync } = await import("../../state/workspace/workspace-sync");
  const alerts = await import("./alerts-store");
  const signIn = async (user: string) => {
    server.signedIn = user;
    await AuthStore.getState().login();
    startWorkspaceSync();
    await vi.advanceTimersByTimeAsync(0);
  };
  const signOut = async () => {
    server.signedIn = null;
    await AuthStore.getState().logout();
    vi.clearAllTimers();
  };
  return { ...alerts, store: () => alerts.AlertsStore.getState(), signIn, signOut };
}

const alert = (id: string, patch: Partial<PriceAlert> = {}): PriceAlert => ({
  id,
  symbol: "XAUUSD",
  price: 2000,
  direction: "above",
  active: true,
  createdAt: 1,
  ...patch,
});
const symbolsOf = (list: unknown) => (list as PriceAlert[]).map((entry) => entry.symbol);

beforeEach(() => {
  vi.spyOn(location, "reload").mockReturnValue();
  vi.useFakeTimers();
  localStorage.clear();
  server.lists.clear();
  Object.assign(server, { signedIn: null, fails: false, puts: 0, held: null });
  vi.stubGlobal(
    "terminal",
    hostWithUsers((request) => server.fetch(request), authStatus),
  );
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the alerts of one user are never shown to another user, and never replace the other's alerts", async () => {
  server.lists.set("bert", [alert("b", { symbol: "EURUSD" })]);
  let page = await startPage();
  await page.signIn("anna");
  page.store().addAlert("BTCUSD", 60_000, "above");
  // Sign out before the new alert is stored or uploaded.
  await page.signOut();
  page = await startPage();
  await page.signIn("bert");
  expect(symbolsOf(page.store().alerts)).toEqual(["EURUSD"]);
  page.store().addAlert("GBPUSD", 1.3, "below");
  await vi.advanceTimersByTimeAsync(2_000);
  expect(symbolsOf(server.lists.get("bert"))).toEqual(["EURUSD", "GBPUSD"]);
  expect(server.lists.has("anna")).toBe(false);

  await page.signOut();
  page = await startPage();
  await page.signIn("anna");
  expect(symbolsOf(page.store().alerts)).toEqual(["BTCUSD"]);
  expect(symbolsOf(server.lists.get("anna"))).toEqual(["BTCUSD"]);
});

test("an alert that is added or fires while the server's list is loading is kept and uploaded", async () => {
  server.lists.set("anna", [alert("old"), alert("fired")]);
  localStorage.setItem("brantel-alerts-v1", JSON.stringify({ state: { alerts: [alert("fired")] }, version: 1 }));
  let answer = () => {};
  server.held = new Promise((resolve) => {
    answer = resolve;
  });
  const page = await startPage();
  await page.signIn("anna");
  page.store().addAlert("BTCUSD", 60_000, "above");
  page.store().markTriggered("fired", 2001);
  answer();
  await vi.advanceTimersByTimeAsync(0);
  const expected = [{ id: "old" }, { id: "fired", active: false, triggeredPrice: 2001 }, { symbol: "BTCUSD" }];
  expect(page.store().alerts).toMatchObject(expected);
  expect(server.lists.get("anna")).toMatchObject(expected);
});

test("no alert is lost if the server's list can't be read or saved, even after a restart", async () => {
  server.lists.set("anna", [alert("server")]);
  server.fails = true;
  const page = await startPage();
  await page.signIn("anna");
  page.store().addAlert("BTCUSD", 60_000, "above");
  await vi.advanceTimersByTimeAsync(3_000);
  vi.clearAllTimers();

  server.fails = false;
  const next = await startPage();
  await next.signIn("anna");
  expect(symbolsOf(next.store().alerts)).toEqual(["XAUUSD", "BTCUSD"]);
  expect(symbolsOf(server.lists.get("anna"))).toEqual(["XAUUSD", "BTCUSD"]);
});

test.each([
  ["an empty list clears the local list", [], []],
  ["broken entries are left out", [alert("a"), { ...alert("b"), price: "5" }, null], ["a"]],
  ["a damaged list changes nothing", "gone", ["local"]],
])("a list from the server: %s, and nothing is uploaded", async (_, list, expected) => {
  localStorage.setItem("brantel-alerts-v1", JSON.stringify({ state: { alerts: [alert("local")] }, version: 1 }));
  server.lists.set("anna", list);
  const page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(page.store().alerts.map((entry) => entry.id)).toEqual(expected);
  expect(server.puts).toBe(0);
});

test("local alerts are uploaded at once if the server has none; later changes are uploaded together", async () => {
  localStorage.setItem("brantel-alerts-v1", JSON.stringify({ state: { alerts: [alert("local")] }, version: 1 }));
  const page = await startPage();
  await page.signIn("anna");
  expect(server.puts).toBe(1);
  for (const price of [1, 2, 3]) {
    page.store().updatePrice("local", price);
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(server.puts).toBe(1);
  await vi.advanceTimersByTimeAsync(1_500);
  expect(server.puts).toBe(2);
  expect(server.lists.get("anna")).toMatchObject([{ price: 3 }]);
});

test("an alert that was moved on another computer stays active, even if it fired here at its old price", async () => {
  const page = await startPage();
  await page.signIn("anna");
  const id = page.store().addAlert("XAUUSD", 2000, "above") ?? "";
  await vi.advanceTimersByTimeAsync(10_000);
  server.lists.set("anna", [alert(id, { price: 2100 })]);
  page.store().markTriggered(id, 2001);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(page.store().alerts).toMatchObject([{ price: 2100, active: true }]);
  expect(server.lists.get("anna")).toMatchObject([{ price: 2100, active: true }]);
});

test("an alert that is moved to the other side of the market price fires in the new direction", async () => {
  const { store, alertDirection } = await startPage();
  const id = store().addAlert(" XAUUSD ", 2100, alertDirection(2100, 2000)) ?? "";
  store().updatePrice(id, 1900, alertDirection(1900, 2000));
  expect(store().alerts).toMatchObject([{ symbol: "XAUUSD", price: 1900, direction: "below" }]);
  store().updatePrice(id, 2200);
  store().updatePrice(id, Number.NaN, "above");
  expect(store().alerts).toMatchObject([{ price: 2200, direction: "below" }]);
  expect([alertDirection(2000, 2000), alertDirection(2000, undefined)]).toEqual(["below", "above"]);
});

test("a symbol with special characters in its name gets alerts under the name of its market", async () => {
  const { store } = await startPage();
  for (const name of ["XAUUSD+", "GBPJPY#", "#AAPL", "EURUSD.m"]) store().addAlert(name, 1, "above");
  expect(store().alerts.map(({ symbol }) => symbol)).toEqual(["XAUUSD", "GBPJPY", "AAPL", "EURUSD.m"]);
  // The server can't store the name of this coin. Don't store another name, because the alert would then never fire.
  expect(store().addAlert("币安人生USD", 1, "above")).toBeNull();
});

test("a new alert can replace a fired alert, but never an active one; invalid alerts are rejected", async () => {
  const { store } = await startPage();
  const ids = Array.from({ length: 100 }, (_, at) => store().addAlert("XAUUSD", at + 1, "above") ?? "");
  expect(store().addAlert("XAUUSD", 101, "above")).toBeNull();
  for (const at of [5, 3]) store().markTriggered(ids[at] ?? "", 1);
  const added = store().addAlert("XAUUSD", 101, "above");
  expect(store().alerts.map((entry) => entry.id)).toEqual([...ids.filter((_, at) => at !== 3), added]);
  const before = store();
  expect([store().addAlert("two words", 1, "above"), store().addAlert("XAUUSD", 0, "above")]).toEqual([null, null]);
  expect(store()).toBe(before);
});

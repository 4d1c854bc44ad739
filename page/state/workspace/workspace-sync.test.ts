import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../src/page-api/types";
import { hostWithUsers } from "../test-host";
import { loadTradeChoices, saveTradeChoice } from "../trade-choices";

type Workspaces = Map<string, unknown>;

/** A fake server, which the page reaches through the fake main process. Each user has their own workspaces. */
const server = {
  users: new Map<string, Workspaces>(),
  signedIn: null as string | null,
  namesUser: true,
  listFails: false,
  savesFail: false,
  saves: [] as string[],
  /** True if uploads arrive, but their answers get lost. */
  answersFail: false,
  /** If set, the server's list still has this old content. */
  oldList: null as Workspaces | null,
  /** If set, the server doesn't send the list before this promise has resolved. */
  listHeld: null as Promise<void> | null,
  /** If set, the server doesn't save anything before this promise has resolved. */
  saveHeld: null as Promise<void> | null,
  of(user: string): Workspaces {
    const own = this.users.get(user) ?? new Map();
    this.users.set(user, own);
    return own;
  },
  async fetch({ url, method, body }: ApiFetchRequest) {
    const own = this.of(this.signedIn ?? "nobody");
    if (!url.endsWith("/api/workspaces")) return { status: 404, ok: false };
    if (method === "POST") {
      const text = JSON.stringify(body);
      if (new TextEncoder().encode(text).length > 256 * 1024) return { error: "body too large" };
      if (this.savesFail) return { status: 0, ok: false, error: "timeout" };
      await this.saveHeld;
      const { name, config } = JSON.parse(text);
      this.saves.push(name);
      own.set(name, config);
      if (this.answersFail) return { status: 0, ok: false, error: "timeout" };
      return { status: 200, ok: true, data: {} };
    }
    const workspaces = [...(this.oldList ?? own)].map(([name, config]) => ({ name, config }));
    if (this.listFails) return { status: 0, ok: false, error: "timeout" };
    await this.listHeld;
    return { status: 200, ok: true, data: { workspaces } };
  },
};

const authStatus = async () => ({
  authenticated: server.signedIn !== null,
  userId: server.namesUser ? server.signedIn : null,
});

/** Loads the page again: all stores are created anew from localStorage. */
async function startPage() {
  vi.resetModules();
  const { AuthStore } = await import("../server/auth-store");
  const { startWorkspaceSync } = await import("./workspace-sync");
  const { FavoritesStore } = await import("./favorites-store");
  const { SettingsStore } = await import("../settings-store");
  const { WorkspaceStore } = await import("./workspace-store");
  const { scheduleLayoutAutosave } = await import("./layout-autosave");
  const signIn = async (user: string) => {
    server.signedIn = user;
    await AuthStore.getState().login();
    startWorkspaceSync();
    await settle();
  };
  /** Continues the session of the last start, without a new sign-in. */
  const resume = async (user: string) => {
    server.signedIn = user;
    await AuthStore.getState().init();
    startWorkspaceSync();
    await settle();
  };
  return { AuthStore, FavoritesStore, SettingsStore, WorkspaceStore, scheduleLayoutAutosave, signIn, resume };
}

type Page = Awaited<ReturnType<typeof startPage>>;

/** Stops everything that the page does. */
function endPage(): void {
  const now = Date.now();
  // This call also sets the clock back to its start.
  vi.clearAllTimers();
  vi.setSystemTime(now);
}

/** Signs out. Returns the page that is loaded after that. */
async function signOut({ AuthStore }: Page): Promise<Page> {
  server.signedIn = null;
  await AuthStore.getState().logout();
  expect(reload).toHaveBeenCalledOnce();
  reload.mockClear();
  endPage();
  return startPage();
}

const settle = () => vi.advanceTimersByTimeAsync(0);
const favouritesOf = (page: Page) => page.FavoritesStore.getState().symbols;

const reload = vi.fn();

beforeEach(() => {
  vi.spyOn(location, "reload").mockImplementation(reload);
  reload.mockClear();
  vi.useFakeTimers();
  localStorage.clear();
  server.users.clear();
  Object.assign(server, {
    signedIn: null,
    listFails: false,
    savesFail: false,
    answersFail: false,
    oldList: null,
    namesUser: true,
    saves: [],
    listHeld: null,
    saveHeld: null,
  });
  vi.stubGlobal(
    "terminal",
    hostWithUsers((request) => server.fetch(request), authStatus),
  );
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("changes made on one computer arrive on the next", async () => {
  const first = await startPage();
  await first.signIn("anna");
  first.FavoritesStore.getState().add("GBPUSD");
  first.SettingsStore.getState().setTheme("light");
  first.scheduleLayoutAutosave("dock", () => ({ panels: "arranged" }));
  await vi.advanceTimersByTimeAsync(5_000);

  localStorage.clear();
  const second = await startPage();
  const loaded = vi.fn();
  window.addEventListener("brantel:load-layout", (event) => loaded((event as CustomEvent).detail), { once: true });
  server.saves = [];
  await second.signIn("anna");
  expect(favouritesOf(second)).toContain("GBPUSD");
  expect(second.SettingsStore.getState().theme).toBe("light");
  expect(second.WorkspaceStore.getState().currentConfig.dockModel).toEqual({ panels: "arranged" });
  expect(loaded).toHaveBeenCalledWith({ dockModel: { panels: "arranged" } });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(server.saves).toEqual([]);
});

test("a failed first read doesn't damage the server's copies, and changes made meanwhile are merged into them", async () => {
  server.of("anna").set("__favorites", ["XAGUSD", "NATGAS"]);
  server.listFails = true;
  const page = await startPage();
  await page.signIn("anna");
  page.FavoritesStore.setState({ symbols: ["GBPUSD", "natgas"] });
  page.SettingsStore.getState().setDensity("xxl");
  page.scheduleLayoutAutosave("dock", () => ({ panels: "new" }));
  await vi.advanceTimersByTimeAsync(14_000);
  expect(server.saves).toEqual([]);

  server.listFails = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(favouritesOf(page)).toEqual(["XAGUSD", "natgas", "GBPUSD"]);
  expect(server.of("anna").get("__favorites")).toEqual(["XAGUSD", "natgas", "GBPUSD"]);
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "new" });
});

test.each([
  ["the page ended before the upload", () => {}],
  [
    "the upload failed",
    async () => {
      server.savesFail = true;
      await vi.advanceTimersByTimeAsync(10_000);
      server.savesFail = false;
    },
  ],
])("a change is not lost when %s", async (_, end) => {
  const page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  page.FavoritesStore.getState().add("GBPUSD");
  page.SettingsStore.getState().setTheme("light");
  await end();
  endPage();

  const next = await startPage();
  await next.signIn("anna");
  expect(favouritesOf(next)).toContain("GBPUSD");
  expect(next.SettingsStore.getState().theme).toBe("light");
  expect(server.of("anna").get("__favorites")).toContain("GBPUSD");
});

test("a change stays if the server's list still lacks it after a restart", async () => {
  const page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(60_000);
  server.oldList = new Map(server.of("anna"));
  page.FavoritesStore.getState().add("GBPUSD");
  await vi.advanceTimersByTimeAsync(3_500);
  expect(server.of("anna").get("__favorites")).toContain("GBPUSD");
  endPage();

  const next = await startPage();
  await next.resume("anna");
  await vi.advanceTimersByTimeAsync(2_000);
  expect(favouritesOf(next)).toContain("GBPUSD");
  server.oldList = null;
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(favouritesOf(next)).toContain("GBPUSD");
});

test("a restart never brings back the value of an earlier upload", async () => {
  const first = await startPage();
  await first.signIn("anna");
  const { ChartToolsStore } = await import("./chart-tools-store");
  ChartToolsStore.getState().setRandRechts(20);
  first.SettingsStore.getState().setTheme("light");
  await vi.advanceTimersByTimeAsync(10_000);
  ChartToolsStore.getState().setRandRechts(30);
  await vi.advanceTimersByTimeAsync(10_000);
  for (let start = 0; start < 2; start++) {
    const next = await startPage();
    await next.signIn("anna");
    await vi.advanceTimersByTimeAsync(10_000);
  }
  const { ChartToolsStore: last } = await import("./chart-tools-store");
  expect(last.getState().randRechts).toBe(30);
});

test("the trade settings of panels aren't copied to other computers", async () => {
  const first = await startPage();
  await first.signIn("anna");
  const { TradeSourceStore } = await import("../trade-route/trade-source-store");
  TradeSourceStore.getState().setTradeHere("chart-2", true);
  saveTradeChoice("trade", "XAUUSD", "mt5-1");
  first.SettingsStore.getState().setTheme("light");
  await vi.advanceTimersByTimeAsync(10_000);

  localStorage.clear();
  const second = await startPage();
  const { TradeSourceStore: other } = await import("../trade-route/trade-source-store");
  await second.signIn("anna");
  expect(second.SettingsStore.getState().theme).toBe("light");
  expect(other.getState()).toMatchObject({ tradeHere: {}, activeTradePanelId: null });
  expect(loadTradeChoices("trade")).toEqual({});
});

test("a slow upload doesn't overwrite a later one", async () => {
  const page = await startPage();
  await page.signIn("anna");
  let arrive = () => {};
  server.saveHeld = new Promise((resolve) => {
    arrive = resolve;
  });
  page.FavoritesStore.getState().add("GBPUSD");
  await vi.advanceTimersByTimeAsync(4_000);
  server.saveHeld = null;
  page.FavoritesStore.getState().add("USDJPY");
  await vi.advanceTimersByTimeAsync(4_000);
  arrive();
  await settle();
  expect(server.of("anna").get("__favorites")).toContain("USDJPY");
});

test("the choice of a MetaTrader account stays on its computer; that of an exchange is synced, but not for a single panel", async () => {
  const at = (connectionId: string) => ({ connectionId, broker: "", platform: "" });
  const hidden = JSON.stringify({ state: { versteckt: { "mt5-1": true }, jeGruppe: {} }, version: 0 });
  const others = { anna: { preferredBrokerId: "mt5-3", bindings: {} } };
  const [gold, bitcoin] = [{ XAUUSD: at("mt5-1") }, { BTCUSD: at("mt5-2") }];
  const ether = { ETHUSD: at("crypto-okx"), "blue\nETHUSD": at("crypto-okx") };
  const inTicket = (account: string) => ({ "trade-2\nETHUSD": at(account) });
  const bindings = { ...gold, BTCUSD: at("crypto-okx"), ...ether, ...inTicket("crypto-okx") };
  const laptop = { preferredBrokerId: "mt5-1", bindings };
  localStorage.setItem("brantel-broker-wahl-v1", JSON.stringify({ ...others, bert: laptop }));
  localStorage.setItem("brantel-broker-aufgeloest-v1", '["mt5-1"]');
  localStorage.setItem("brantel-terminal-chart-positions-filter-v1", hidden);
  await (await startPage()).signIn("bert");
  await vi.advanceTimersByTimeAsync(5_000);
  expect(server.saves).toContain("__einstellungen");
  expect(JSON.stringify(server.of("bert").get("__einstellungen"))).not.toContain("mt5-");

  localStorage.clear();
  const desktop = { preferredBrokerId: "mt5-2", bindings: { ...bitcoin, ...inTicket("crypto-bitget") } };
  localStorage.setItem("brantel-broker-wahl-v1", JSON.stringify({ ...others, bert: desktop }));
  await (await startPage()).signIn("bert");
  const joined = { ...desktop, bindings: { ...desktop.bindings, ...ether } };
  expect(JSON.parse(localStorage.getItem("brantel-broker-wahl-v1") ?? "")).toEqual({ ...others, bert: joined });
});

test("settings that a new computer stores by itself are replaced by the user's settings from the server", async () => {
  const settings = JSON.stringify({ state: { theme: "light", density: "compact" }, version: 0 });
  server.of("anna").set("__einstellungen", { "brantel-terminal-settings-v1": settings });
  server.listFails = true;
  const page = await startPage();
  await page.signIn("anna");
  page.SettingsStore.getState().setHasSeenTour(true);
  server.listFails = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(page.SettingsStore.getState()).toMatchObject({ theme: "light", density: "compact" });
});

test.each([
  ["a damaged copy", { symbols: 5 }, ["GBPUSD"]],
  ["an empty list", [], []],
])("the favourites after a sign-in, if the server has %s", async (_, copy, expected) => {
  localStorage.setItem("brantel-favorites-v1", JSON.stringify({ state: { symbols: ["GBPUSD"] }, version: 0 }));
  server.of("anna").set("__favorites", copy);
  const page = await startPage();
  await page.signIn("anna");
  expect(favouritesOf(page)).toEqual(expected);
});

test("an answer without a list doesn't mean that the server has no copies", async () => {
  server.of("anna").set("__favorites", ["XAGUSD"]);
  const page = await startPage();
  const list = vi.spyOn(server, "fetch").mockResolvedValueOnce({ status: 200, ok: true, data: {} });
  await page.signIn("anna");
  list.mockRestore();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(favouritesOf(page)).toEqual(["XAGUSD"]);
});

test("a second user neither sees nor overwrites the first user's data, and each user gets their own data back", async () => {
  server.of("bert").set("__favorites", ["NATGAS"]);
  let page = await startPage();
  await page.signIn("anna");
  localStorage.setItem("brantel-saved-layouts-v1", "anna's");
  page.SettingsStore.getState().setTheme("light");
  await vi.advanceTimersByTimeAsync(10_000);
  localStorage.setItem("brantel-broker-aufgeloest-v1", '["matched for anna"]');
  // The size and the market of the next order from a chart. Another user must not order with them.
  const orderKeys = ["brantel.chartorder.menge.bitget.BTCUSD.usd", "cryptoTrade.markt:trade"];
  for (const key of orderKeys) localStorage.setItem(key, "anna's");
  // This change isn't uploaded, because the user signs out first.
  page.FavoritesStore.getState().add("GBPUSD");
  page.scheduleLayoutAutosave("dock", () => ({ panels: "anna's" }));
  page = await signOut(page);

  await page.signIn("bert");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(favouritesOf(page)).toEqual(["NATGAS"]);
  expect(page.SettingsStore.getState().theme).toBe("dark");
  expect(page.WorkspaceStore.getState().currentConfig.dockModel).toBeUndefined();
  expect(localStorage.getItem("brantel-saved-layouts-v1")).toBeNull();
  expect(localStorage.getItem("brantel-broker-aufgeloest-v1")).toBeNull();
  expect(orderKeys.map((key) => localStorage.getItem(key))).toEqual([null, null]);
  expect(JSON.stringify([...server.of("bert")])).not.toMatch(/GBPUSD|light|anna/);
  page.FavoritesStore.getState().add("USDJPY");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.of("bert").get("__favorites")).toEqual(["NATGAS", "USDJPY"]);
  expect(server.of("anna").get("__favorites")).not.toContain("USDJPY");

  page = await signOut(page);
  await page.signIn("anna");
  expect(favouritesOf(page)).toContain("GBPUSD");
  expect(page.SettingsStore.getState().theme).toBe("light");
  expect(orderKeys.map((key) => localStorage.getItem(key))).toEqual(["anna's", "anna's"]);
  expect(server.of("anna").get("__favorites")).toContain("GBPUSD");
});

test("while the sign-in window is open, nothing is uploaded, because the cookies may belong to another user", async () => {
  const page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  page.FavoritesStore.getState().add("GBPUSD");
  server.signedIn = "bert";
  page.AuthStore.setState({ loading: true });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.users.has("bert")).toBe(false);
});

test("nothing is uploaded before the user's id is known, and changes made until then aren't lost", async () => {
  let page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  page = await signOut(page);
  server.namesUser = false;
  server.saves = [];
  await page.signIn("anna");
  page.FavoritesStore.getState().add("GBPUSD");
  await vi.advanceTimersByTimeAsync(4_000);
  expect(server.saves).toEqual([]);
  server.namesUser = true;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.of("anna").get("__favorites")).toContain("GBPUSD");
});

test("if a session belongs to another user than expected, the page reloads without the former user's data", async () => {
  const first = await startPage();
  await first.signIn("anna");
  first.SettingsStore.getState().setTheme("light");
  server.namesUser = false;
  const page = await startPage();
  await page.resume("bert");
  server.namesUser = true;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reload).toHaveBeenCalledOnce();
  expect(page.AuthStore.getState().userId).toBeNull();
  // The next page must not show the former user's data either, even if the server doesn't say who is signed in.
  server.namesUser = false;
  endPage();
  const next = await startPage();
  await next.resume("bert");
  expect(next.SettingsStore.getState().theme).toBe("dark");
});

test("while the server doesn't name the user, nobody's data is shown; afterwards the user's own data includes the changes", async () => {
  let page = await startPage();
  await page.signIn("bert");
  page.FavoritesStore.getState().add("BERTS");
  page.FavoritesStore.getState().remove("US30");
  page = await signOut(page);
  await page.signIn("anna");
  page.FavoritesStore.getState().add("ANNAS");
  page = await signOut(page);

  const workUnnamed = async (user: string, symbol: string) => {
    server.namesUser = false;
    await page.signIn(user);
    expect(favouritesOf(page)).toEqual(["XAUUSD", "EURUSD", "BTCUSD", "US30", "USOIL"]);
    page.FavoritesStore.getState().add(symbol);
    server.namesUser = true;
  };
  const { toast } = await import("../../ui/toast");
  await workUnnamed("bert", "NEW");
  server.namesUser = false;
  await vi.advanceTimersByTimeAsync(12_000);
  expect(toast.list()).toHaveLength(1);
  server.namesUser = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(toast.list()).toEqual([]);
  expect(favouritesOf(page)).toEqual(["XAUUSD", "EURUSD", "BTCUSD", "USOIL", "BERTS", "NEW"]);
  expect(server.of("bert").get("__favorites")).toEqual(favouritesOf(page));
  page = await signOut(page);

  // This computer has no data of Carl yet, so all changes are kept.
  await workUnnamed("carl", "CARLS");
  page.SettingsStore.getState().setTheme("light");
  await vi.advanceTimersByTimeAsync(10_000);
  expect([favouritesOf(page).at(-1), page.SettingsStore.getState().theme]).toEqual(["CARLS", "light"]);
  page = await signOut(page);

  // Dora signs out before the server has named her, so her changes must not reach the next user.
  await workUnnamed("dora", "DORAS");
  page = await signOut(page);
  await page.signIn("anna");
  expect(favouritesOf(page)).toContain("ANNAS");
  expect(JSON.stringify([...server.users, localStorage])).not.toContain("DORAS");
});

test("settings changed while signed out, and a deletion right before the sign-out, survive the next sign-in", async () => {
  let page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  page.FavoritesStore.getState().remove("XAUUSD");
  page = await signOut(page);
  page.SettingsStore.getState().setTheme("light");
  endPage();
  const next = await startPage();
  await next.signIn("anna");
  expect(favouritesOf(next)).not.toContain("XAUUSD");
  expect(next.SettingsStore.getState().theme).toBe("light");
});

test("a failed upload is retried automatically", async () => {
  const page = await startPage();
  await page.signIn("anna");
  server.savesFail = true;
  page.FavoritesStore.getState().add("GBPUSD");
  page.scheduleLayoutAutosave("dock", () => ({ panels: "arranged" }));
  await vi.advanceTimersByTimeAsync(3_600_000);
  server.savesFail = false;
  await vi.advanceTimersByTimeAsync(300_000);
  expect(server.of("anna").get("__favorites")).toContain("GBPUSD");
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "arranged" });
});

test("a terminal that runs for weeks gets new lists from other computers, but keeps its look", async () => {
  const page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(3_600_000);
  const settings = JSON.stringify({ state: { theme: "light" }, version: 0 });
  server.of("anna").set("__einstellungen", { "brantel-terminal-settings-v1": settings });
  server.of("anna").set("__favorites", ["NATGAS"]);
  server.saves = [];
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect(favouritesOf(page)).toEqual(["NATGAS"]);
  expect(page.SettingsStore.getState().theme).toBe("dark");
  expect(server.saves).toEqual([]);
});

test("if the server answers again while the user works, the symbols on the screen change only at the next start", async () => {
  const before = await startPage();
  await before.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  const groups = { groupSymbols: { blue: "BTCUSD", green: "BTCUSD", red: "EURUSD", yellow: "NAS100" } };
  const bag = { "brantel-symbol-groups-v1": JSON.stringify({ state: groups, version: 0 }) };
  server.of("anna").set("__einstellungen", bag);
  server.listFails = true;
  endPage();

  const page = await startPage();
  const { SymbolGroupStore } = await import("./symbol-groups-store");
  await page.resume("anna");
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  server.listFails = false;
  page.SettingsStore.getState().setTheme("light");
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(SymbolGroupStore.getState().groupSymbols.blue).toBe("XAUUSD");
  expect(server.of("anna").get("__einstellungen")).toMatchObject(bag);
  endPage();

  const next = await startPage();
  const { SymbolGroupStore: later } = await import("./symbol-groups-store");
  await next.resume("anna");
  expect(later.getState().groupSymbols.blue).toBe("BTCUSD");
  expect(next.SettingsStore.getState().theme).toBe("light");
});

test("entries that only a later version can read survive changes made here", async () => {
  const later = { id: "dw-1-1", type: "pitchfork" };
  server.of("anna").set("__drawings", [later]);
  const page = await startPage();
  const { DrawingsStore } = await import("../../chart/drawings/drawings-store");
  await page.signIn("anna");
  const points = [{ time: 1, price: 1 }];
  const id = DrawingsStore.getState().addDrawing({
    type: "horizontal",
    panelId: "chart-main",
    symbol: "XAUUSD",
    color: "#fff",
    points,
  });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.of("anna").get("__drawings")).toEqual([expect.objectContaining({ id }), later]);
  server.saves = [];
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(server.saves).toEqual([]);
});

test("a long list of favourites is synced completely", async () => {
  const symbols = Array.from({ length: 125 }, (_, at) => `SYM${at}`);
  const page = await startPage();
  await page.signIn("anna");
  page.FavoritesStore.setState({ symbols });
  await vi.advanceTimersByTimeAsync(10_000);
  const next = await startPage();
  await next.signIn("anna");
  expect(favouritesOf(next)).toEqual(symbols);
});

test("the user is told if a copy is too large to upload, and deletions made here stay", async () => {
  const page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  const { toast } = await import("../../ui/toast");
  const symbols = Array.from({ length: 30_000 }, (_, at) => `SYMBOL${at}`);
  page.FavoritesStore.setState({ symbols });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(toast.list()).toHaveLength(1);
  const next = await startPage();
  await next.signIn("anna");
  expect(favouritesOf(next)).toEqual(symbols);
});

test("a preset that was built before the server answered never replaces the saved layout, not even after a restart", async () => {
  server.of("anna").set("__autosave", { panels: "saved" });
  server.listFails = true;
  const page = await startPage();
  await page.signIn("anna");
  page.scheduleLayoutAutosave("dock", () => ({ panels: "preset" }));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(page.WorkspaceStore.getState().currentConfig.dockModel).toEqual({ panels: "preset" });
  endPage();

  server.listFails = false;
  const next = await startPage();
  await next.signIn("anna");
  expect(next.WorkspaceStore.getState().currentConfig.dockModel).toEqual({ panels: "saved" });
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "saved" });
});

test("on a new computer, a layout that the user arranged before the server answered stays, and the saved one is offered", async () => {
  server.of("anna").set("__autosave", { panels: "office" });
  server.listFails = true;
  let page = await startPage();
  await page.signIn("anna");
  page.scheduleLayoutAutosave("dock", () => ({ panels: "preset", size: 1 }));
  await vi.advanceTimersByTimeAsync(1_000);
  page.scheduleLayoutAutosave("dock", () => ({ panels: "mine", size: 2 }));
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  endPage();
  page = await startPage();
  await page.signIn("anna");
  server.listFails = false;
  await vi.advanceTimersByTimeAsync(60_000);
  const dockModel = () => page.WorkspaceStore.getState().currentConfig.dockModel;
  expect(dockModel()).toEqual({ panels: "mine", size: 2 });
  const { toast } = await import("../../ui/toast");
  toast.list()[0]?.action?.onClick();
  expect(dockModel()).toEqual({ panels: "office" });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "office" });
});

test("a layout that couldn't be uploaded on Friday doesn't overwrite another computer's layout from Monday", async () => {
  const page = await startPage();
  await page.signIn("anna");
  await vi.advanceTimersByTimeAsync(10_000);
  server.savesFail = true;
  page.scheduleLayoutAutosave("dock", () => ({ panels: "friday" }));
  await vi.advanceTimersByTimeAsync(60_000);
  server.of("anna").set("__autosave", { panels: "monday" });
  server.savesFail = false;
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "monday" });
  page.scheduleLayoutAutosave("dock", () => ({ panels: "tuesday" }));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "tuesday" });
});

test("after an upload whose answer got lost, the next layout is uploaded, too", async () => {
  const page = await startPage();
  await page.signIn("anna");
  server.answersFail = true;
  page.scheduleLayoutAutosave("dock", () => ({ panels: "one" }));
  await vi.advanceTimersByTimeAsync(10_000);
  server.answersFail = false;
  server.savesFail = true;
  page.scheduleLayoutAutosave("dock", () => ({ panels: "two" }));
  await vi.advanceTimersByTimeAsync(10_000);
  server.savesFail = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "two" });
});

test("a layout that is stored on this computer wins over the server's layout", async () => {
  const currentConfig = { layoutName: "beginner", panelMode: "dock", schemaVersion: 2, dockModel: { panels: "own" } };
  localStorage.setItem("brantel-terminal-workspace-v1", JSON.stringify({ state: { currentConfig }, version: 2 }));
  server.of("anna").set("__autosave", { panels: "saved" });
  const page = await startPage();
  await page.signIn("anna");
  expect(page.WorkspaceStore.getState().currentConfig.dockModel).toEqual({ panels: "own" });
});

test("a workspace that is no longer shown isn't asked for its layout", async () => {
  const page = await startPage();
  await page.signIn("anna");
  page.scheduleLayoutAutosave("dock", () => ({ panels: "gone" }));
  page.WorkspaceStore.getState().setDockModel({ panels: "own" });
  page.WorkspaceStore.getState().setPanelMode("float");
  await vi.advanceTimersByTimeAsync(5_000);
  expect(page.WorkspaceStore.getState().currentConfig.dockModel).toEqual({ panels: "own" });
  expect(server.of("anna").get("__autosave")).toEqual({ panels: "own" });
});

test("if the settings are too large for one request, only the largest ones aren't uploaded", async () => {
  localStorage.setItem("brantel-large-v1", "ü".repeat(150_000));
  localStorage.setItem("brantel-small-v1", "kept");
  const page = await startPage();
  await page.signIn("anna");
  expect(server.of("anna").get("__einstellungen")).toEqual({ "brantel-small-v1": "kept" });
});

test("a list with its own server route that is registered later is synced by the same rules", async () => {
  const page = await startPage();
  await page.signIn("anna");
  const { createPersistedStore } = await import("../storage/create-store");
  const { listCopy } = await import("../sync/list-copy");
  const { registerServerCopy } = await import("../storage/server-copies");
  const AlertsStore = createPersistedStore({ key: "brantel-alerts-v1" }, () => ({ alerts: ["old"], counter: 0 }));
  const load = vi.fn().mockRejectedValueOnce({ status: 0 }).mockResolvedValue(["server"]);
  const save = vi.fn().mockResolvedValue(null);
  registerServerCopy(
    listCopy({
      name: "alerts",
      store: AlertsStore,
      read: (state) => state.alerts,
      changeOf: (state) => state.counter,
      replace: (alerts) => AlertsStore.setState({ alerts }),
      isValid: (entry): entry is string => typeof entry === "string",
      idOf: (entry) => entry,
      route: { load, save },
      delayMs: 2_000,
    }),
  );
  AlertsStore.setState({ alerts: ["old", "new"], counter: 1 });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(save).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(AlertsStore.getState().alerts).toEqual(["server", "new"]);
  expect(save.mock.calls).toEqual([[["server", "new"]]]);
  AlertsStore.setState({ alerts: [], counter: 2 });
  await vi.advanceTimersByTimeAsync(2_000);
  expect(save).toHaveBeenLastCalledWith([]);
});

/*
 * Drives maker runs from start to end against a simulated server and exchange, with fake timers in
 * place of real waiting. `loadPage` loads the page's modules afresh, `start` begins a run, and
 * `answerOf` answers each request from the shared `server` and `market`. A test changes these two
 * to cause failures, fills or lost answers, lets time go by with `pass`, and then reads the page's
 * stores. `server` and `market` outlive a `reload`, while everything the modules held in memory is
 * lost.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../../../src/page-api/types";
import { installHost } from "../../../state/test-host";
import { MAKER_ENTRY_DEFAULTS } from "../maker-store";
import { needsOrderCheck } from "./maker-runs";
import type { MakerAction, MakerRunOutcome, MakerRunReport } from "./run-types";
import { testExchange } from "./test-exchange";

const KEY = "bitget|BTCUSDT|long";
const RUNNING = { art: "laeuft", orderPreis: 99.9, anpassungen: 0, seitMs: 0, restMenge: "1" };

/**
 * One entry of the server's list. `kennung` comes from the page and is the only way to recognize a
 * run if the answer with its `id` was lost.
 */
interface ServerRun {
  id: string;
  kennung: string;
  laeuft: boolean;
  status: unknown;
}

/** The simulated server: its runs, the HTTP statuses of its answers, and the number of received stops and orders. */
let server: {
  runs: ServerRun[];
  /**
   * With 0, the run is created but the answer to the start never arrives. With 503, the run is
   * created too, but the answer is an error.
   */
  start: number;
  stop: number;
  list: number;
  stops: number;
  order: number;
  orders: number;
  /**
   * If above 0, a started run enters the list only after this time, whatever `start` says.
   */
  lateMs: number;
};
let market: ReturnType<typeof testExchange>;
/**
 * Counts the keys handed out by `start`. `answerOf` builds the client order id from the newest
 * count, so an order must be sent before the next key is taken.
 */
let keys: number;

/**
 * The async variant also lets promises settle between timers, so even `pass(0)` carries pending
 * requests forward.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Loads the modules again, so that nothing is left in memory, as after a reload. */
async function loadPage() {
  // Without this, the polling of the previous page would go on beside the new one. It also drops a
  // start that `lateMs` still holds back, so a test can't combine that with a reload.
  vi.clearAllTimers();
  vi.resetModules();
  // These imports must come after the reset and can't be static, because a static import would
  // keep the old instance with its old state.
  const { ProtokollStore } = await import("../../commands/protocol-store");
  const { startOrderRun } = await import("../sending/start-order-run");
  const { resumeMakerRuns } = await import("./left-runs");
  const { dismissEnd, RunsStore, runsAt, stopRun } = await import("./maker-runs");
  const { OpenRunsStore } = await import("./open-runs");
  const { startMakerRun } = await import("./start-run");
  resumeMakerRuns();
  const { warningAt } = await import("../../commands/running-commands");
  return {
    warningAt,
    ProtokollStore,
    startOrderRun,
    dismissEnd,
    RunsStore,
    runsAt,
    stopRun,
    OpenRunsStore,
    startMakerRun,
  };
}
let page: Awaited<ReturnType<typeof loadPage>>;

// The order matters: the timers are faked before a module can set one, and storage is emptied and
// the host installed before `loadPage` resumes runs that were left over.
beforeEach(async () => {
  vi.useFakeTimers();
  localStorage.clear();
  keys = 0;
  market = testExchange();
  server = { runs: [], start: 200, stop: 200, list: 200, stops: 0, order: 200, orders: 0, lateMs: 0 };
  installHost({ api: { fetch: async (request) => answerOf(request) } });
  page = await loadPage();
});
afterEach(() => vi.useRealTimers());

/**
 * Routes by the last part of the path. Requests that match no named route concern a single order:
 * DELETE cancels it, and everything else places one.
 */
async function answerOf({ url, method, body }: ApiFetchRequest) {
  const { pathname, searchParams } = new URL(url);
  const route = pathname.split("/").pop();
  const fields = (body ?? {}) as Record<string, string>;
  // Any status but 200 yields empty `data`. So after a start with 503 the page doesn't learn the
  // id "r1" and has to look for its `kennung` in the list.
  const respond = (status: number, data: unknown) =>
    status === 200 ? { status, ok: true, data } : { status, ok: false, error: `HTTP ${status}`, data: {} };
  if (route === "maker-nachzieher") {
    // The copy is a snapshot. Otherwise a later `endRun` would also change the runs that the page
    // has already received.
    if (method === "GET") return respond(server.list, { auftraege: structuredClone(server.runs) });
    if (fields.aktion === "start") {
      // A server that answers with 503 may still have started the run.
      const run = { id: "r1", kennung: fields.kennung ?? "", laeuft: true, status: RUNNING };
      if (server.lateMs > 0) setTimeout(() => server.runs.push(run), server.lateMs);
      else if ([0, 200, 503].includes(server.start)) server.runs.push(run);
      // The promise stays pending forever, so the page has to give up waiting by itself.
      return server.start === 0 ? new Promise<never>(() => {}) : respond(server.start, { id: "r1" });
    }
    server.stops += 1;
    // Only an accepted stop ends the run. With `stop` at 502, the request is counted but the run
    // stays active.
    if (server.stop === 200) endRun({ art: "beendet", grund: "abbruch", orderOffen: false }, fields.id);
    return respond(server.stop, {});
  }
  if (route === "order-info") {
    const order = await market.boerse.auskunft(searchParams.get("clientOid") ?? "");
    return respond(200, order ? { found: true, ...order, gefuellteMenge: order.gefuellt } : { found: false });
  }
  if (route === "orders") return respond(200, { ok: true, orders: await market.boerse.offeneOrders() });
  if (method === "DELETE") return respond(200, await market.boerse.storniere(searchParams.get("orderId") ?? ""));
  if (server.order !== 200) return respond(server.order, { error: "insufficient_balance" });
  server.orders += 1;
  const clientOid = `trade-futures-key-${keys}`;
  return respond(200, {
    orderId: await market.boerse.setze(Number(fields.price), fields.size ?? "", clientOid),
    clientOid,
  });
}

/**
 * Without an `id`, all runs end. The status is stored as it is, so a test can also end a run whose
 * status still says "laeuft".
 */
function endRun(status: unknown, id?: string) {
  for (const run of server.runs) if (!id || run.id === id) Object.assign(run, { laeuft: false, status });
}

/**
 * Starts a run that closes a long position of 1 coin, unless told otherwise. The returned arrays
 * keep filling while the run goes on.
 */
function start({ aktion = "close" as MakerAction, ueberServer = true } = {}) {
  const reports: MakerRunReport[] = [];
  const places: string[] = [];
  const stop = page.startMakerRun(
    {
      exchangeId: "bitget",
      exSymbol: "BTCUSDT",
      seite: "long",
      aktion,
      menge: "1",
      tick: 0.1,
      // The price stands still at 100. With a tick of 0.1, an order placed by the page is expected
      // at 99.9 if it buys (open) and at 100.1 if it sells (close).
      kurs: () => 100,
      einstellungen: { ...MAKER_ENTRY_DEFAULTS, geduldSek: 0, geduldSekSchliessen: 0 },
      extra: { leverage_acknowledged: true },
      // Counts up before it returns: the first key is "key-1", and the order sent with it gets the
      // id "trade-futures-key-1".
      idempotenzKey: () => `key-${++keys}`,
    },
    { pricePrecision: 1, meldeOrt: (place) => places.push(place) },
    { key: KEY, ueberServer, cTime: "5", melde: (report) => reports.push(report) },
  );
  return { reports, places, stop };
}

/**
 * Leaves out runs without an outcome as well as those whose notice was closed, so `outcome()` is
 * undefined in both cases.
 */
const ends = () =>
  Object.values(page.RunsStore.getState().runs).flatMap(({ outcome, isDismissed }) =>
    isDismissed ? [] : (outcome ?? []),
  );
/** The last outcome that the user hasn't read yet. */
const outcome = () => ends().at(-1);
const progress = () => page.runsAt(KEY)[0]?.progress;
/**
 * Stops runs through the store, which also works after a reload, when the function returned by
 * `start` belongs to the old modules.
 */
const stopAll = () => {
  for (const { id } of page.runsAt(KEY)) page.stopRun(id);
};
const readAll = () => {
  for (const id of Object.keys(page.RunsStore.getState().runs)) page.dismissEnd(id);
};

async function reload() {
  page = await loadPage();
}

test("a run on the server is followed and stopped, and everything is logged", async () => {
  const { places, stop, reports } = start();
  await pass(2000);
  expect(progress()).toMatchObject({ orderPreis: 99.9, ort: "server", restMenge: "1" });
  expect(page.runsAt(KEY)).toHaveLength(1);
  stop();
  await pass(2000);
  expect(outcome()).toMatchObject({ art: "nicht_gefuellt", grund: "abbruch", orderOffen: false, cTime: "5" });
  expect([places, server.stops, reports.at(-1)?.art]).toEqual([["server"], 1, "beendet"]);
  const kinds = page.ProtokollStore.getState().eintraege.map(({ art }) => art);
  // The newest entry comes first. Several polls bring the same report, but only the first gives
  // the run a price to remember, so "order" is logged once.
  expect(kinds).toEqual(["storno", "order", "klick"]);
  expect(page.OpenRunsStore.getState().runs).toEqual({});
});

// The first case finds the run by its `kennung`. In the second the server creates no run, so the
// error is final. In the third the run exists but can't be looked up, so the outcome must assume
// an open order.
test.each([
  ["carried out although the answer is an error", { start: 503 }, undefined],
  ["rejected", { start: 400 }, { art: "fehler", grund: "fehler" }],
  ["unclear, and the list can't be read", { start: 503, list: 502 }, { grund: "zustand_unbekannt", orderOffen: true }],
])("a start that is %s", async (_name, answers, expected) => {
  Object.assign(server, answers);
  start();
  await pass(2000);
  if (expected) expect(outcome()).toMatchObject(expected);
  else expect(progress()).toMatchObject({ orderPreis: 99.9 });
});

test("a run whose start was unclear is stopped as soon as the server can be reached, because the user wanted that", async () => {
  Object.assign(server, { start: 503, list: 502 });
  start();
  // The stop comes before the start is answered, so there is no run id yet to send it to. The wish
  // to stop has to be remembered.
  stopAll();
  await pass(1000);
  expect(outcome()).toMatchObject({ grund: "zustand_unbekannt" });
  server.list = 200;
  await pass(70_000);
  expect(server.runs).toMatchObject([{ laeuft: false }]);
  expect(outcome()).toMatchObject({ grund: "abbruch", orderOffen: false });
});

test("an unclear run that turns out to be active reports its end, even if the user has closed its notice", async () => {
  Object.assign(server, { start: 503, list: 502 });
  start();
  await pass(1000);
  readAll();
  server.list = 200;
  await pass(15_000);
  expect([progress()?.orderPreis, outcome()]).toEqual([99.9, undefined]);
  // The run has progress again at this point, so `tellEnd` shows its end although the earlier
  // notice was closed.
  endRun({ art: "beendet", grund: "zeit", orderOffen: false });
  await pass(2000);
  expect(outcome()).toMatchObject({ art: "nicht_gefuellt", grund: "zeit" });
});

test.each([
  ["of this page", () => {}],
  ["of the last page", reload],
])("the user is told if a stop doesn't reach a run %s, and the stop is repeated", async (_name, change) => {
  start();
  await pass(1600);
  await change();
  await pass(1600);
  server.stop = 502;
  stopAll();
  // `followServerRun` tries to stop at 0, 1 and 2 seconds, and reports the failure after the third
  // attempt.
  await pass(5000);
  expect(outcome()).toMatchObject({ art: "fehler", text: "stopp_nicht_zugestellt" });
  expect(page.runsAt(KEY)).toHaveLength(1);
  const order = { market: "futures", symbol: "BTCUSDT", side: "long", orderType: "market", size: "1" } as const;
  const request = { ...order, action: "open", leverage_acknowledged: true, exchange: "bitget" } as const;
  // The run may still be trading, so the side stays blocked for other orders until a stop gets
  // through.
  expect(page.startOrderRun({ request, pricePrecision: 1 })).toBe(false);
  server.stop = 200;
  await pass(20_000);
  expect(server.runs).toMatchObject([{ laeuft: false }]);
  expect([outcome()?.grund, page.runsAt(KEY)]).toEqual(["abbruch", []]);
});

test.each([
  ["ended without a final state", () => endRun(RUNNING)],
  ["is missing in the server's list", () => server.runs.splice(0)],
])("a run on the server that %s is reported as unclear, and no longer blocks its side", async (_name, change) => {
  start();
  await pass(1600);
  change();
  // A missing run is given up after 4 polls in a row, 1.5 seconds apart, so this wait has to be
  // longer than 6 seconds.
  await pass(8000);
  expect(outcome()).toMatchObject({ grund: "zustand_unbekannt" });
  expect(page.runsAt(KEY)).toEqual([]);
});

test("if the network delivers a start twice, one of the two runs is stopped", async () => {
  start();
  await pass(0);
  // The double has the same `kennung` but another id. The page follows "r1", the id from the
  // answer, and so must stop "r0". "r9" has a different `kennung` and must be left alone.
  server.runs.unshift({ ...(server.runs[0] as ServerRun), id: "r0" });
  server.runs.push({ id: "r9", kennung: "of another terminal", laeuft: true, status: RUNNING });
  await pass(2000);
  expect(server.runs.map(({ id, laeuft }) => [id, laeuft])).toEqual([
    ["r0", false],
    ["r1", true],
    ["r9", true],
  ]);
  expect(progress()).toMatchObject({ orderPreis: 99.9 });
});

test("if the server doesn't support runs, the page follows the price itself", async () => {
  server.start = 404;
  const { places } = start();
  await pass(1000);
  market.exchange.fill(0.4);
  await pass(3000);
  // Of 1 coin, 0.4 is filled, which leaves 0.6. The price of 100.1 shows that the page placed this
  // order, since the simulated server reports 99.9.
  expect(progress()).toMatchObject({ orderPreis: 100.1, ort: "terminal", restMenge: "0.6" });
  market.exchange.fill(0.6);
  await pass(3000);
  expect([places, outcome()?.art, server.orders]).toEqual([["terminal"], "gefuellt", 1]);
});

test("after a reload, a run on the server blocks its side at once, is shown and can be stopped", async () => {
  start();
  await pass(2000);
  await reload();
  // Checked before any time passes: the side must be blocked before the server has answered the
  // new page.
  expect(page.runsAt(KEY)).toHaveLength(1);
  await pass(2000);
  expect(progress()).toMatchObject({ orderPreis: 99.9, ort: "server" });
  stopAll();
  await pass(2000);
  expect([server.stops, progress(), outcome()?.grund]).toEqual([1, undefined, "abbruch"]);
  expect(page.runsAt(KEY)).toEqual([]);
});

test("a run whose start reaches the server late is found, and can be stopped", async () => {
  Object.assign(server, { start: 0, lateMs: 60_000 });
  start({ aktion: "open" });
  // The run reaches the list only after 60 seconds. At 55 seconds the page has given up waiting
  // for the answer, and at 70 seconds it has found the run.
  await pass(55_000);
  expect(outcome()).toMatchObject({ grund: "zustand_unbekannt" });
  const asksFirst = () => page.warningAt({ account: "crypto-bitget", symbol: "BTCUSDT" }) !== null;
  expect(asksFirst()).toBe(true);
  await pass(15_000);
  expect([progress()?.orderPreis, asksFirst()]).toEqual([99.9, false]);
  stopAll();
  await pass(3000);
  expect(server.runs).toMatchObject([{ laeuft: false }]);
});

test("a run with an unknown state blocks its side until the user stops it, and the server gets the stop later", async () => {
  Object.assign(server, { start: 0, list: 502 });
  start();
  // The `kennung` is handed over for keeping before the request is sent, so the run can be found
  // even if the page is reloaded right after the start.
  await reload();
  await pass(60_000);
  expect(progress()).toBeDefined();
  stopAll();
  // The stop takes effect on the page at once and frees the side, although the server's run is
  // still active and gets the stop later.
  expect([progress(), outcome()?.text]).toEqual([undefined, "stopp_nicht_zugestellt"]);
  expect(server.runs).toMatchObject([{ laeuft: true }]);
  server.list = 200;
  await pass(70_000);
  expect(server.runs).toMatchObject([{ laeuft: false }]);
  expect(outcome()).toMatchObject({ grund: "abbruch" });
});

test("after a reload, the page reports what becomes of the order that it had placed itself", async () => {
  start({ ueberServer: false });
  await pass(1000);
  market.exchange.fill(0.4);
  await reload();
  await pass(100);
  expect(outcome()).toMatchObject({ art: "teilgefuellt", gefuellt: "0.4", rest: "0.6", orderOffen: true, cTime: "5" });
  market.exchange.fill(0.6);
  await pass(6000);
  expect(outcome()).toMatchObject({ art: "gefuellt", orderOffen: false });
  // Still one order: after the reload the page only watches the old order and doesn't place
  // another.
  expect([server.orders, page.OpenRunsStore.getState().runs]).toEqual([1, {}]);
});

test("while an order from before a reload is open, the user is asked before the next one, even if its notice was closed", async () => {
  start({ aktion: "open", ueberServer: false });
  await pass(1000);
  await reload();
  await pass(6000);
  const asksFirst = () => page.warningAt({ account: "crypto-bitget", symbol: "BTCUSDT" }) !== null;
  expect([asksFirst(), outcome()?.orderOffen]).toEqual([true, true]);
  readAll();
  await pass(20_000);
  await reload();
  await pass(6000);
  expect([asksFirst(), outcome()]).toEqual([true, undefined]);
  market.exchange.fill(0.4);
  await pass(6000);
  // The partial fill changes the remaining amount, which makes `tellEnd` show the closed notice
  // again.
  expect(outcome()).toMatchObject({ gefuellt: "0.4", orderOffen: true });
  market.exchange.fill(1);
  await pass(6000);
  expect(asksFirst()).toBe(false);
});

test.each([
  ["another run has started on the same side", false],
  ["the user has closed its notice", true],
])("an order from before a reload is reported when it is filled, even if %s", async (_, isRead) => {
  start({ ueberServer: false });
  await pass(1000);
  await reload();
  await pass(100);
  expect(outcome()).toMatchObject({ grund: "fenster_zu", orderOffen: true });
  if (isRead) readAll();
  else start();
  await pass(6000);
  market.exchange.fill(1);
  await pass(6000);
  expect(outcome()).toMatchObject({ art: "gefuellt" });
  expect(page.ProtokollStore.getState().eintraege[0]?.text).toBe("vollstaendig ausgefuehrt");
});

test("the notice of a failed run disappears when another run starts on the same side", async () => {
  server.order = 400;
  start({ aktion: "open", ueberServer: false });
  await pass(3000);
  expect(outcome()).toMatchObject({ art: "fehler" });
  server.order = 200;
  start({ aktion: "open", ueberServer: false });
  await pass(70_000);
  expect([progress()?.orderPreis, outcome()]).toEqual([99.9, undefined]);
});

test("a stop that didn't reach the exchange is carried out when the exchange answers again", async () => {
  const { stop } = start({ ueberServer: false });
  await pass(1000);
  const { auskunft, storniere } = market.boerse;
  // A rejection here makes the whole request fail, as if the network were down. With both lookup
  // and cancelling broken, the page can't tell what became of the order.
  const fail = async () => Promise.reject(new Error("down"));
  Object.assign(market.boerse, { auskunft: fail, storniere: fail });
  stop();
  await pass(2000);
  expect(outcome()).toMatchObject({ grund: "zustand_unbekannt" });
  Object.assign(market.boerse, { auskunft, storniere });
  await pass(60_000);
  expect(market.exchange.live()).toEqual([]);
  expect(outcome()).toMatchObject({ art: "nicht_gefuellt", grund: "abbruch", orderOffen: false });
});

test("while an order that a run couldn't cancel is open, the user is asked before the next one", async () => {
  const { stop } = start({ aktion: "open", ueberServer: false });
  await pass(1000);
  // Only cancelling fails here. The order can still be looked up, so the page knows that it is
  // open and gives "storno_fehlgeschlagen" as the reason, not an unknown state.
  market.boerse.storniere = async () => Promise.reject(new Error("down"));
  stop();
  await pass(10_000);
  const asksFirst = () => page.warningAt({ account: "crypto-bitget", symbol: "BTCUSDT" }) !== null;
  expect([asksFirst(), outcome()?.orderOffen, outcome()?.grund]).toEqual([true, true, "storno_fehlgeschlagen"]);
  market.exchange.fill(1);
  await pass(6000);
  expect(asksFirst()).toBe(false);
});

test("an order that the exchange can look up only later isn't treated as missing, and is reported when it is filled", async () => {
  const { setze, auskunft } = market.boerse;
  Object.assign(market.boerse, {
    // The order does reach the exchange, and only the answer is lost. As the lookup finds nothing
    // at first either, the page could wrongly conclude that no order exists.
    setze: async (...order: Parameters<typeof setze>) => {
      await setze(...order);
      throw new Error("answer lost");
    },
    auskunft: async () => null,
  });
  start({ ueberServer: false });
  await pass(1000);
  expect(outcome() && needsOrderCheck(outcome() as MakerRunOutcome)).toBe(true);
  Object.assign(market.boerse, { auskunft });
  market.exchange.fill(1);
  await pass(12_000);
  // `server.orders` counts an order before it is placed, so 1 proves that the page didn't send it
  // a second time after the lost answer.
  expect([outcome()?.art, server.orders]).toEqual(["gefuellt", 1]);
});

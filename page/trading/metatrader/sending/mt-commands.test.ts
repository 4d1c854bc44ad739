import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult, BridgeCallResult, MtTradeCommand } from "../../../../src/page-api/types";
import { installHost } from "../../../state/test-host";
import { closeMtPartial, closeMtPosition, modifyMtPosition, placeMtOrder } from "./mt-commands";

const LOCAL = { connectionId: "a", local: true, platform: "mt5" };
const REMOTE = { connectionId: "b", local: false, platform: "mt5" };
const ORDER = { symbol: "EURUSD", side: "buy", volume: 0.1, commandId: "id-1" } as const;

const commands: MtTradeCommand[] = [];
const posts: { path: string; body: unknown; key: string | undefined }[] = [];
let bridgeAnswers: () => BridgeCallResult | Promise<BridgeCallResult>;
let serverAnswers: () => ApiFetchResult | Promise<ApiFetchResult>;
let results: () => ApiFetchResult;

const listed = (result: object) => () => ({ status: 200, ok: true, data: { results: [result] } });

beforeEach(() => {
  vi.useFakeTimers();
  commands.length = 0;
  posts.length = 0;
  serverAnswers = () => ({ status: 200, ok: true, data: { commandId: "r1" } });
  results = listed({ commandId: "r1", success: true, message: "Ausgeführt" });
  const fetch = async ({ url, method, body, headers }: ApiFetchRequest) => {
    if (method === "GET") return results();
    posts.push({ path: new URL(url).pathname, body, key: headers?.["X-Idempotency-Key"] });
    return serverAnswers();
  };
  const trade = async (command: MtTradeCommand) => {
    commands.push(command);
    return bridgeAnswers();
  };
  installHost({ api: { fetch }, bridge: { trade } });
});
afterEach(() => {
  vi.useRealTimers();
  delete window.terminal;
});

/** Waits longer than any command may take. */
async function outcomeOf<T>(running: Promise<T>): Promise<T> {
  await vi.advanceTimersByTimeAsync(60_000);
  return running;
}

test("sends a stop or target only if it is a valid price, because 0 would remove it", async () => {
  bridgeAnswers = () => ({ ok: true, result: { success: true, message: "" } });
  const levels = { sl: 0, tp: Number.NaN };
  expect(await placeMtOrder({ ...ORDER, conn: LOCAL, ...levels })).toEqual({
    result: "done",
    ok: true,
    success: true,
    via: "local",
    message: "ok",
  });
  await outcomeOf(placeMtOrder({ ...ORDER, conn: REMOTE, sl: -1, tp: 1.2 }));
  await modifyMtPosition({ conn: LOCAL, ticket: "7", tp: 1.3, commandId: "id-2" });
  expect(commands).toEqual([
    { connection_id: "a", action: "buy", symbol: "EURUSD", volume: 0.1, command_id: "id-1" },
    { connection_id: "a", action: "modify", ticket: "7", command_id: "id-2", tp: 1.3 },
  ]);
  const body = { connectionId: "b", symbol: "EURUSD", side: "buy", volume: 0.1, tp: 1.2 };
  expect(posts).toEqual([{ path: "/api/bridge/order", body, key: "id-1" }]);
});

test("sends nothing without a valid price or volume", async () => {
  const conn = LOCAL;
  const nothing = { result: "unsent", ok: false, success: false, via: "local" };
  expect(await modifyMtPosition({ conn, ticket: "7", sl: 0, commandId: "x" })).toEqual({
    ...nothing,
    message: "Kein gültiger SL/TP-Wert",
  });
  for (const volume of [0, -1, Number.NaN])
    expect(await closeMtPartial({ conn, ticket: "7", volume, commandId: "x" })).toEqual({
      ...nothing,
      message: "Ungültiges Teilvolumen",
    });
  expect(commands).toEqual([]);
});

const UNKNOWN = "Status unbekannt — bitte in »Positionen« prüfen (Order evtl. ausgeführt).";
const UNCONFIRMED = "Timeout — keine Bestätigung, bitte Position prüfen";

test.each([
  ["RPC timeout: method=trade", UNCONFIRMED],
  ["bridge exited (code=null, signal=SIGKILL)", UNCONFIRMED],
  ["bridge stopping", UNCONFIRMED],
  ["query_timeout after 5 s", UNCONFIRMED],
  ["bridge not running (state=crashed)", "bridge not running (state=crashed)"],
  ["not_connected", "Bridge nicht verbunden"],
  ["", UNKNOWN],
  ["EA timeout", `EA timeout · ${UNKNOWN}`],
])("a local order, if the main process answers %j", async (error, message) => {
  bridgeAnswers = () => ({ ok: false, error });
  expect(await outcomeOf(placeMtOrder({ ...ORDER, conn: LOCAL }))).toMatchObject({
    ok: false,
    success: false,
    message,
  });
  expect(commands).toHaveLength(1);
});

test.each([
  [{ error: "order failed: retcode_10019", message: "no money" }, "refused", "Nicht genug Margin"],
  [{ error: "retcode_10044", message: "Nur schliessen" }, "refused", "Nur schliessen"],
  [{ error: "retcode_10044", message: "" }, "refused", "Order abgelehnt"],
  [{ error: "retcode_10010" }, "partly", "Nur teilweise ausgeführt"],
  // MetaTrader 4 has its own codes. After 143, the broker may still carry out the order.
  [{ error: "retcode_134", message: "not enough money" }, "refused", "not enough money"],
  [{ error: "retcode_143", message: "accepted" }, "unclear", `accepted · ${UNKNOWN}`],
  [{ error: "not_connected" }, "unsent", "Bridge nicht verbunden"],
  // After MetaTrader's own timeout, or an unknown code, the broker may still have carried out the order.
  [{ error: "retcode_10012", message: "timed out" }, "unclear", `timed out · ${UNKNOWN}`],
  [{ error: "retcode_99999", message: "Sonderfall" }, "unclear", `Sonderfall · ${UNKNOWN}`],
  [{}, "unclear", UNKNOWN],
])("the broker answers %j: %s", async (said, result, message) => {
  bridgeAnswers = () => ({ ok: true, result: { success: false, ...said } });
  expect(await placeMtOrder({ ...ORDER, conn: LOCAL })).toMatchObject({ result, success: false, message });
});

test("shows the reason for a rejection that the server lists", async () => {
  const close = { conn: REMOTE, ticket: "7", commandId: "x" };
  results = listed({ commandId: "r1", success: false, message: "retcode_10018" });
  expect(await outcomeOf(closeMtPosition(close))).toMatchObject({ result: "refused", message: "Markt geschlossen" });
  results = listed({ commandId: "r1", success: false, message: "not_connected" });
  expect(await outcomeOf(closeMtPosition(close))).toMatchObject({
    result: "unsent",
    message: "Bridge nicht verbunden",
  });
});

test.each([
  ["No money", "refused", "No money"],
  ["", "refused", "Order abgelehnt"],
  ["bridge not running (state=crashed)", "unsent", "bridge not running (state=crashed)"],
  ["RPC timeout: method=trade", "unclear", UNKNOWN],
  ["bridge exited (code=null, signal=SIGKILL)", "unclear", UNKNOWN],
  ["Request timed out", "unclear", `Request timed out · ${UNKNOWN}`],
  ["Keine Verbindung zum Handelsserver", "unclear", `Keine Verbindung zum Handelsserver · ${UNKNOWN}`],
  ["No response from the trade server", "unclear", `No response from the trade server · ${UNKNOWN}`],
  ["Request processing error", "unclear", `Request processing error · ${UNKNOWN}`],
  ["Zeitüberschreitung", "unclear", `Zeitüberschreitung · ${UNKNOWN}`],
  ["Nur teilweise ausgeführt", "unclear", `Nur teilweise ausgeführt · ${UNKNOWN}`],
])("the server lists a failure without a code, only with the text %j: %s", async (reason, result, message) => {
  results = listed({ commandId: "r1", success: false, message: reason });
  expect(await outcomeOf(placeMtOrder({ ...ORDER, conn: REMOTE }))).toMatchObject({ result, message });
});

test("an order for an exchange is never sent to the server as a MetaTrader order", async () => {
  const exchange = { ...REMOTE, platform: "crypto" };
  expect((await placeMtOrder({ ...ORDER, conn: exchange })).result).toBe("unsent");
  expect(posts).toEqual([]);
});

test.each([
  [{ status: 0, error: "timeout" }, UNKNOWN],
  [{ status: 500 }, UNKNOWN],
  [{ status: 502 }, UNKNOWN],
  [{ status: 504 }, UNKNOWN],
  // A gateway may answer this even if the server got the order.
  [{ status: 503 }, UNKNOWN],
  [{ status: 409, data: { error: "execution_in_progress" } }, UNKNOWN],
  [{ status: 408 }, UNKNOWN],
  [{ status: 302 }, UNKNOWN],
  // The server took the order, but then the connection broke.
  [{ status: 200, error: "response_error" }, UNKNOWN],
  [{ status: 429 }, "Zu viele Orders — bitte kurz warten."],
  [
    { status: 409, data: { error: "connection_offline" } },
    "Verbindung offline — die Bridge auf dem entfernten Gerät ist gerade nicht erreichbar.",
  ],
  [{ status: 409, data: { error: "idempotency_key_conflict" } }, "Order fehlgeschlagen"],
  [{ status: 400, data: { error: "unknown_connection" } }, "Verbindung nicht bekannt oder offline."],
  [{ status: 400, data: { error: "invalid_body" } }, "Order fehlgeschlagen"],
  [
    { status: 503, data: { error: "idempotency_unavailable" } },
    "Dienst vorübergehend nicht verfügbar — bitte erneut versuchen.",
  ],
  // The main process rejected the request, so the order never left this computer.
  [{ error: "body too large" }, "Order fehlgeschlagen"],
])("an order through the server, if the answer is %j", async (answer, message) => {
  serverAnswers = () => ({ ...answer, ok: false });
  const outcome = await outcomeOf(placeMtOrder({ ...ORDER, conn: REMOTE }));
  expect(outcome.message).toBe(message);
  expect(outcome.result).toBe(message === UNKNOWN ? "unclear" : "unsent");
  expect(posts).toHaveLength(1);
});

test("if the bridge program gets no answer from its trading program, the outcome is unclear", async () => {
  const result = { success: false, message: "query_timeout", error: "query_timeout" };
  bridgeAnswers = () => ({ ok: true, result });
  expect(await placeMtOrder({ ...ORDER, conn: LOCAL })).toMatchObject({ success: false, message: UNCONFIRMED });
  results = listed({ commandId: "r1", ...result });
  expect(await outcomeOf(placeMtOrder({ ...ORDER, conn: REMOTE }))).toMatchObject({ unknown: true, message: UNKNOWN });
});

test("an order through the server without a result is unclear, not failed, and is never sent again", async () => {
  const unknown = { result: "unclear", ok: true, success: false, via: "server", unknown: true, message: UNKNOWN };
  results = () => ({ status: 500, ok: false });
  expect(await outcomeOf(placeMtOrder({ ...ORDER, conn: REMOTE }))).toEqual(unknown);
  // An answer without an id must not lead to the result of another command.
  serverAnswers = () => ({ status: 200, ok: true, data: {} });
  results = listed({ success: true, message: "someone else's" });
  expect(await outcomeOf(placeMtOrder({ ...ORDER, conn: REMOTE }))).toEqual(unknown);
  expect(posts).toHaveLength(2);
});

test("a cancelled wait leaves the outcome unclear, and without a bridge nothing is sent", async () => {
  results = () => ({ status: 200, ok: true, data: { results: [] } });
  const wait = new AbortController();
  const closing = closeMtPosition({ conn: REMOTE, ticket: "7", commandId: "x", signal: wait.signal });
  await vi.advanceTimersByTimeAsync(700);
  wait.abort();
  expect(await closing).toMatchObject({ result: "unclear", ok: false, via: "server", message: "abgebrochen" });
  installHost({});
  expect(await placeMtOrder({ ...ORDER, conn: LOCAL })).toMatchObject({ ok: false, message: "Bridge nicht verbunden" });
});

/*
 * Tests the path of a request from `apiClient` and the route functions to the host's `fetch`,
 * which is a mock here, and the way back to the caller. The answers are set by hand, so the tests
 * can check what is thrown, what is shared and what is never sent. `AuthStore` and `serverClock`
 * are shared by all tests in this module, so a test that changes them for its own case puts them
 * back, or the next tests would start in the wrong state. Tests of waiting use fake timers, which
 * `afterEach` turns off again.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installHost, later, serverOf } from "../test-host";
import { ForeignClock, serverClock, worldTime } from "../when";
import { apiClient, idempotent } from "./api-client";
import { AuthStore } from "./auth-store";
import { waitForCommandResult } from "./bridge-routes";
import { cryptoConnectionsApi, cryptoTradeApi } from "./crypto-routes";
import { marketHistoryApi } from "./market-history-routes";

const fetch = vi.fn();
beforeEach(() => installHost({ api: { fetch } }));
afterEach(() => {
  vi.useRealTimers();
  fetch.mockReset();
});

test("every answer updates the server's clock", async () => {
  fetch.mockResolvedValue({ status: 200, ok: true, data: 1, answeredAt: Date.now() - 60_000 });
  await apiClient.get("/api/alerts");
  expect(Math.abs(Date.now() - 60_000 - worldTime())).toBeLessThan(5000);
  // Gives the shared clock the fields of a new one. Otherwise, it would stay a minute behind for
  // the tests that follow.
  Object.assign(serverClock, new ForeignClock());
});

// An answer without a status gives an error without a status. Text that starts like HTML or JSON
// but has no data is unreadable: with a status of 403 it is kept in `text` but not used as the
// message, and with a status of 200 the call fails with status 0 instead of returning null as a
// success.
test.each([
  [{ error: "host not allowed" }, { message: "host not allowed" }],
  [
    { status: 0, ok: false, error: "timeout" },
    { status: 0, message: "timeout" },
  ],
  [
    { status: 409, ok: false, data: { error: "x" } },
    { status: 409, message: "HTTP 409", data: { error: "x" } },
  ],
  [
    { status: 500, ok: false, text: "down", data: null },
    { status: 500, message: "down", text: "down" },
  ],
  [
    { status: 403, ok: false, text: "<html><h1>Forbidden</h1></html>", data: null },
    { status: 403, message: "HTTP 403", text: "<html><h1>Forbidden</h1></html>" },
  ],
  [
    { status: 200, ok: true, data: null, text: "\n<!doctype html><h1>Wartung</h1>" },
    { status: 0, message: "unreadable answer" },
  ],
  [
    { status: 200, ok: true, data: null, text: '{"ok":false,"error":"exchange_er' },
    { status: 0, message: "unreadable answer" },
  ],
])("the failed answer %j is thrown as a plain object", async (answer, error) => {
  fetch.mockResolvedValue(answer);
  await expect(apiClient.get("/api/alerts")).rejects.toEqual(error);
});

test("no order is sent during a sign-in, because another user may already be signed in", async () => {
  AuthStore.setState({ authenticated: true, leaving: "signIn" });
  await expect(apiClient.post("/api/crypto/trade/order", {}, idempotent("1"))).rejects.toMatchObject({ status: 401 });
  expect(fetch).not.toHaveBeenCalled();
  AuthStore.setState(AuthStore.getInitialState());
});

test("an order that fails because of a sign-out isn't reported as refused: the next page checks it", async () => {
  AuthStore.setState({ authenticated: true, leaving: "signOut" });
  fetch.mockResolvedValue({ status: 401, ok: false });
  const told = vi.fn();
  // The same mock handles success and failure, so a call count of 0 proves that the promise hasn't
  // settled either way.
  void apiClient.post("/api/crypto/trade/order", {}, idempotent("1")).then(told, told);
  // A timer runs after all promise callbacks that are already due, so a rejection would have
  // reached `told` by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect([fetch.mock.calls.length, told.mock.calls.length]).toEqual([1, 0]);
  AuthStore.setState(AuthStore.getInitialState());
});

test("an abort rejects the call at once, and the late answer is ignored", async () => {
  const answer = later<unknown>();
  fetch.mockReturnValue(answer.promise);
  const abort = new AbortController();
  const call = apiClient.get("/api/alerts", abort.signal);
  abort.abort();
  await expect(call).rejects.toEqual({ status: 0, message: "aborted" });
  answer.settle({ ok: true, data: {} });
  // This signal is already aborted, so the call fails before `fetch` is reached, and the count
  // stays at 1.
  await expect(apiClient.get("/api/alerts", abort.signal)).rejects.toMatchObject({ status: 0 });
  expect(fetch).toHaveBeenCalledTimes(1);
});

// The name counts as missing if it is empty, undefined or only spaces. The casts to `never` let
// the test pass values that the types forbid. Each call must reject before it reaches `fetch`.
test("no change of an exchange account is sent without the name of the exchange", async () => {
  const order = { market: "spot", symbol: "BTCUSDT", side: "buy", orderType: "market", quoteSize: "10" } as const;
  const calls = [
    () => cryptoTradeApi.placeOrder({ ...order, exchange: "  " }, "key"),
    () => cryptoTradeApi.placePlanOrder({ exchange: "" } as never, "key"),
    () => cryptoTradeApi.cancelOrder("spot", "BTCUSDT", "1", undefined as never),
    () => cryptoTradeApi.cancelPlanOrder("BTCUSDT", "1", ""),
    () => cryptoTradeApi.setLeverage({ symbol: "BTCUSDT", leverage: 5, exchange: "" }),
    () => cryptoTradeApi.nachzieherStart({ exchange: "" }),
  ];
  for (const call of calls) await expect(call()).rejects.toMatchObject({ status: 400, message: "boerse_fehlt" });
  expect(fetch).not.toHaveBeenCalled();
});

test("the routes send their parameters in the form that the server expects", async () => {
  const server = serverOf({});
  installHost({ api: server });
  await cryptoTradeApi.orders();
  await cryptoTradeApi.orders({ symbol: "BTCUSDT", exchange: "okx" });
  await cryptoTradeApi.meta("BTC/USDT", "spot", "bit get");
  // The fractions 1.9, 5.2 and 0.5 must arrive as the whole numbers 1, 5 and 1.
  await marketHistoryApi.trades("BTCUSD", "alle-futures", 1.9, 5.2, 0.5);
  await cryptoConnectionsApi.disconnect();
  expect(server.asked).toEqual([
    "GET /api/crypto/trade/orders",
    "GET /api/crypto/trade/orders?exchange=okx&symbol=BTCUSDT",
    "GET /api/crypto/trade/meta?symbol=BTC%2FUSDT&market=spot&exchange=bit%20get",
    "GET /api/market/history/trades?symbol=BTCUSD&source=alle-futures&from=1&to=5&limit=1",
    "DELETE /api/crypto/connect",
  ]);
});

test("waiting for an order's result goes on after failed requests, and ends with an unknown outcome", async () => {
  vi.useFakeTimers();
  const results = { status: 200, ok: true, data: { results: [{ commandId: "a", success: true }] } };
  // Only the first request fails. All later answers contain the result of "a" but none for "b", so
  // a wait for "b" can end only by its time limit or by an abort.
  fetch.mockResolvedValueOnce({ status: 502, ok: false }).mockResolvedValue(results);
  const found = waitForCommandResult("a");
  const unknown = waitForCommandResult("b");
  const abort = new AbortController();
  const given = waitForCommandResult("b", 10_000, 500, abort.signal);
  await vi.advanceTimersByTimeAsync(700);
  await expect(found).resolves.toMatchObject({ success: true });
  // An abort ends the wait with null, like an unknown outcome, and not with a rejection.
  abort.abort();
  await expect(given).resolves.toBeNull();
  await vi.advanceTimersByTimeAsync(10_000);
  await expect(unknown).resolves.toBeNull();
  // Here, the request itself never settles. The wait must still end, so it can't depend on getting
  // an answer.
  fetch.mockReturnValue(new Promise(() => {}));
  const unanswered = waitForCommandResult("b");
  await vi.advanceTimersByTimeAsync(10_500);
  await expect(unanswered).resolves.toBeNull();
});

test("the results of many closes are awaited as long as they keep coming back", async () => {
  vi.useFakeTimers();
  const results: { commandId: string; success: boolean }[] = [];
  // Each answer gets its own copy of the list, so a result that is added later doesn't appear in
  // an answer that was already given.
  fetch.mockImplementation(async () => ({ status: 200, ok: true, data: { results: [...results] } }));
  const waits = ["lost", "a", "b", "c"].map((id) => waitForCommandResult(id));
  // The results arrive after 8, 16 and 24 seconds, so "c" is found only if its wait goes on far
  // beyond the first result. "lost" never gets a result, and its wait must have ended after 25
  // seconds, or `Promise.all` would stay pending.
  for (const commandId of ["a", "b", "c"]) {
    await vi.advanceTimersByTimeAsync(8_000);
    results.push({ commandId, success: true });
  }
  await vi.advanceTimersByTimeAsync(1_000);
  expect((await Promise.all(waits)).map((found) => found?.commandId)).toEqual([undefined, "a", "b", "c"]);
});

test("simultaneous reads share one request, but not with reads from before a change or of another user", async () => {
  const answers = Array.from({ length: 5 }, () => later<unknown>());
  // The mock counts a call before it runs this function, so the first request gets `answers[0]`.
  fetch.mockImplementation(() => answers[fetch.mock.calls.length - 1]?.promise);
  const read = () => void apiClient.get("/api/bridge/data").catch(() => {});
  read();
  read();
  expect(fetch).toHaveBeenCalledTimes(1);
  // The change is the second request. It clears the shared reads when it is sent, so the next read
  // becomes the third request although the first is still unanswered.
  void apiClient.post("/api/bridge/order", {}, idempotent("1")).catch(() => {});
  read();
  expect(fetch).toHaveBeenCalledTimes(3);
  answers[1]?.settle({ ok: true });
  // Two turns of the promise queue are needed: one for the callback on the answer, and one for
  // `sendChange` to go on and clear the reads again. Only then does the next read send a fourth
  // request.
  await Promise.resolve();
  await Promise.resolve();
  read();
  expect(fetch).toHaveBeenCalledTimes(4);
  // Each change of `AuthStore` clears the shared reads, so the new user's read is the fifth
  // request.
  AuthStore.setState({ userId: "next" });
  read();
  expect(fetch).toHaveBeenCalledTimes(5);
});

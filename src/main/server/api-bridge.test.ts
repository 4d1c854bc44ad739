import type { RequestListener } from "node:http";
import type { Cookie } from "electron";
import { expect, test, vi } from "vitest";
import type { ApiFetchRequest } from "../../page-api/types";
import { APP_URL } from "../config";
import { loopbackNet } from "../testing/loopback-net";
import { apiFetch, checkAuthStatus, internalApiFetch } from "./api-bridge";

const KEY_ROUTE = "/api/bridge/keys/issue";
const url = (path: string) => APP_URL + path;
const sessionCookie = { name: "authjs.session-token.0", value: "0123456789a", domain: new URL(APP_URL).hostname };
const signedInCookies = { get: async () => [sessionCookie as Cookie] };
const nothing: RequestListener = (_request, response) => response.end();
const echo: RequestListener = async (request, response) => {
  const body = (await request.toArray()).join("");
  response.setHeader("Content-Type", "application/json; charset=utf-8");
  response.end(JSON.stringify({ method: request.method, path: request.url, headers: request.headers, body }));
};

test.each([
  [{ url: 42 }, "url required"],
  [{ url: "kestrova" }, "invalid url"],
  [{ url: url("/api/x").replace("https", "http") }, "https only"],
  [{ url: "https://elsewhere.test/" }, "host not allowed: elsewhere.test"],
  [{ url: url("/api/x"), method: "OPTIONS" }, "method not allowed"],
  [{ url: url("/api/x"), method: "post", body: "x".repeat(262_145) }, "body too large"],
  [{ url: url("/api/x"), method: "PUT", body: "€".repeat(100_000) }, "body too large"],
  [{ url: `http://elsewhere.test${KEY_ROUTE}?a=1` }, `endpoint not exposed to renderer: ${KEY_ROUTE}`],
])("an invalid request of the page is rejected: %j", async (request, message) => {
  await expect(apiFetch(request as ApiFetchRequest)).rejects.toThrow(message);
});

test.each([
  `${KEY_ROUTE}/`,
  `/${KEY_ROUTE}`,
  "/api/bridge/keys/%69ssue",
  "/API/bridge//keys/issue",
  "/api%2Fbridge/keys/issue",
  "/api/x%2F..%2Fbridge/keys/issue",
])("the page can't call the key route when it is written as %s", async (path) => {
  await expect(apiFetch({ url: url(path) })).rejects.toThrow("endpoint not exposed to renderer");
});

test("the main process may request a key", async () => {
  const result = await internalApiFetch({ url: url(KEY_ROUTE) }, await loopbackNet(echo));
  expect(result).toMatchObject({ status: 200, ok: true, data: { path: KEY_ROUTE }, text: null });
});

test.each([
  ["to the key route", url(KEY_ROUTE)],
  ["to another host", "https://elsewhere.test/"],
  ["to plain http", url("/").replace("https", "http")],
])("a redirect of a page request %s isn't followed", async (_where, target) => {
  const asked: string[] = [];
  const send = await loopbackNet((request, response) => {
    asked.push(request.url ?? "");
    response.writeHead(302, { Location: target }).end();
  });
  const result = await apiFetch({ url: url("/api/alias") }, send);
  expect(result).toEqual({ status: 302, ok: false, error: "redirect not allowed" });
  expect(asked).toEqual(["/api/alias"]);
});

test("only a chart picture may be larger than other request bodies", async () => {
  const send = await loopbackNet(async (request, response) => {
    const body = (await request.toArray()).join("");
    response.end(String(body.length));
  });
  const picture = { url: url("/api/personal-journal/screenshot"), method: "POST", body: "x".repeat(2.5 * 1024 * 1024) };
  expect(await apiFetch(picture, send)).toMatchObject({ ok: true, text: "2621440" });
  const refused = [{ body: `${picture.body}x` }, { method: "PUT" }, { url: url("/api/personal-journal/notiz") }];
  for (const change of refused) await expect(apiFetch({ ...picture, ...change }, send)).rejects.toThrow("too large");
});

test("a redirect within the server is followed", async () => {
  const send = await loopbackNet((request, response) => {
    if (request.url === "/api/old") response.writeHead(307, { Location: "/api/new" }).end();
    else echo(request, response);
  });
  expect(await apiFetch({ url: url("/api/old") }, send)).toMatchObject({ ok: true, data: { path: "/api/new" } });
});

test("only harmless headers of the page are sent, and the main process adds its own headers", async () => {
  const send = await loopbackNet(echo);
  const headers = { Authorization: "x", Cookie: "x", "x-client-timeout-ms": "1", "X-Idempotency-Key": "7", accept: 3 };
  const request = { url: url("/api/ai/coach/"), method: "post", body: { a: 1 }, headers: headers as never };
  const { data } = await apiFetch(request, send);
  expect(data).toMatchObject({ method: "POST", body: '{"a":1}' });
  const sent = (data as { headers: Record<string, string> }).headers;
  expect(sent).toMatchObject({
    "content-type": "application/json",
    accept: "application/json",
    "x-client-timeout-ms": "390000",
    "x-idempotency-key": "7",
  });
  expect(sent).not.toHaveProperty("authorization");
  expect(sent).not.toHaveProperty("cookie");
});

test.each([
  ["POST", "/api/crypto/trade/order", 15_000],
  ["DELETE", "/api/crypto/trade/order?orderId=7", 15_000],
  ["POST", "/api/crypto/trade/maker-nachzieher", 15_000],
  ["POST", "/api/bridge/order", 15_000],
  ["GET", "/api/crypto/trade/plan-order", 120_000],
  ["POST", "/api/workspaces", 120_000],
])("%s %s waits %d ms for an answer, and tells the server this limit", async (method, path, limit) => {
  vi.useFakeTimers();
  const abort = vi.fn();
  const line = { on: () => line, write: () => true, end: () => {}, abort };
  const send = vi.fn(() => line);
  const answer = apiFetch({ url: url(path), method, body: "{}" }, send as never);
  expect(send).toHaveBeenCalledWith(
    expect.objectContaining({ headers: expect.objectContaining({ "x-client-timeout-ms": String(limit) }) }),
  );
  await vi.advanceTimersByTimeAsync(limit - 1);
  expect(abort).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(abort).toHaveBeenCalled();
  expect(await answer).toEqual({ status: 0, ok: false, error: "timeout" });
  vi.useRealTimers();
});

test("a request with an empty body gets no content type", async () => {
  const { data } = await apiFetch({ url: url("/api/x"), method: "POST", body: "" }, await loopbackNet(echo));
  expect((data as { headers: object }).headers).not.toHaveProperty("content-type");
});

test.each([
  ["/api/quote", 1024 * 1024, true],
  ["/api/quote", 1024 * 1024 + 1, false],
  ["/api/market/history", 1024 * 1024 + 1, false],
  ["/api/market/ereignisse", 32 * 1024 * 1024, true],
  ["/api/market/history/orderbook", 20 * 1024 * 1024, true],
  ["/api/personal-journal/screenshot", 2.5 * 1024 * 1024, true],
  ["/api/personal-journal/analyse", 2 * 1024 * 1024, true],
  ["/api/workspaces", 2 * 1024 * 1024, true],
  ["/api/crypto/trade/holdings", 2 * 1024 * 1024, true],
])("an answer of %s with %d bytes is accepted: %s", async (path, bytes, fits) => {
  const send = await loopbackNet((_request, response) => response.writeHead(201).end(Buffer.alloc(bytes, "a")));
  const result = await apiFetch({ url: url(path) }, send);
  if (fits) expect(result).toMatchObject({ ok: true, data: null });
  else expect(result).toEqual({ status: 201, ok: false, error: "response too large" });
});

test.each([
  ["application/json", "{broken", { data: null, text: "{broken" }],
  ["text/plain", "über", { data: null, text: "über" }],
  ["image/png; v=1", "PNG", { data: { bild: "UE5H", contentType: "image/png" }, text: null }],
])("an answer of the type %s is read, and the server's time, too", async (type, body, expected) => {
  const headers = { "Content-Type": type, Date: "Mon, 05 Jan 2026 12:00:00 GMT" };
  const send = await loopbackNet((_request, response) => response.writeHead(500, headers).end(body));
  const answeredAt = Date.UTC(2026, 0, 5, 12);
  expect(await apiFetch({ url: url("/api/x") }, send)).toEqual({ status: 500, ok: false, ...expected, answeredAt });
});

test("a connection that breaks during the body keeps the status", async () => {
  const send = await loopbackNet((_request, response) => {
    response.writeHead(200, { "Content-Length": 100 });
    response.write("half", () => response.destroy());
  });
  expect(await apiFetch({ url: url("/api/x") }, send)).toMatchObject({
    status: 200,
    ok: false,
    error: expect.any(String),
  });
});

test("a failed connection has the status 0", async () => {
  const send = await loopbackNet((request) => request.socket.destroy());
  expect(await apiFetch({ url: url("/api/x") }, send)).toMatchObject({
    status: 0,
    ok: false,
    error: expect.any(String),
  });
});

test.each([
  ["signed in", 200, { id: "u1", email: "a@b.test" }, { authenticated: true, userId: "u1" }],
  ["signed in with an unusable id", 200, { id: "x".repeat(129) }, { authenticated: true, userId: null }],
  ["signed in without an id", 200, { email: "c@d.test" }, { authenticated: true, userId: "c@d.test" }],
  ["signed out", 403, { id: "u1" }, { authenticated: false }],
  ["the server reports an error", 500, {}, { authenticated: false, error: "status_500", hasSession: true }],
])("the result of a session check: %s", async (_case, status, user, expected) => {
  const send = await loopbackNet((request, response) => {
    if (request.url !== "/api/auth/session") return nothing(request, response.writeHead(status) as never);
    response.setHeader("Content-Type", "application/json").end(JSON.stringify({ user }));
  });
  expect(await checkAuthStatus((request) => internalApiFetch(request, send), signedInCookies)).toEqual(expected);
});

test("the sign-in page of a hotel's network says nothing about the session", async () => {
  const send = await loopbackNet((_request, response) => response.end("<!doctype html><title>Hotel</title>"));
  const checked = await checkAuthStatus((request) => internalApiFetch(request, send), signedInCookies);
  expect(checked).toEqual({ authenticated: false, error: "status_200", hasSession: true });
});

test("a server that never answers says nothing about the session", async () => {
  vi.useFakeTimers();
  const asked = checkAuthStatus(() => new Promise(() => {}), { get: async () => [] });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await asked).toEqual({ authenticated: false, error: "timeout", hasSession: false });
  vi.useRealTimers();
});

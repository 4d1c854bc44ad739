import { EventEmitter } from "node:events";
import type { BrowserWindow, Cookie } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { APP_URL } from "../config";
import { scriptedNet } from "../testing/scripted-net";
import { finishLogout, isAuthPath, logout, openLoginModal } from "./auth-window";
import { exchange } from "./http-exchange";

const SERVER = new URL(APP_URL).hostname;
const sessionCookie = (value: string) => ({ name: "authjs.session-token", domain: SERVER, path: "/", value }) as Cookie;

const flushStore = vi.fn(async () => {});

beforeEach(() => {
  flushStore.mockClear();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function open({ stored = [] as Cookie[], checkAuth = async () => ({ authenticated: true }) } = {}) {
  const contents = Object.assign(new EventEmitter(), { getURL: () => `${APP_URL}/login` });
  let destroyed = false;
  const window = Object.assign(new EventEmitter(), {
    webContents: contents,
    loadURL: async () => {},
    isDestroyed: () => destroyed,
    destroy: vi.fn(() => window.emit("closed")),
  });
  window.on("closed", () => {
    destroyed = true;
  });
  const ask = vi.fn(checkAuth);
  const result = vi.fn();
  const createWindow = () => window as unknown as BrowserWindow;
  openLoginModal(null, { createWindow, checkAuth: ask, cookies: { get: async () => stored, flushStore } }).then(result);
  const visit = (path: string) => contents.emit("did-navigate", {}, APP_URL + path);
  return { window, visit, ask, result };
}

test("a page after the sign-in closes the window once the server confirms the session", async () => {
  const { window, visit, ask, result } = open();
  visit("/de/login");
  expect(ask).not.toHaveBeenCalled();
  visit("/");
  await vi.advanceTimersByTimeAsync(0);
  expect(window.destroy).toHaveBeenCalledOnce();
  expect(flushStore).toHaveBeenCalledOnce();
  expect(result).toHaveBeenCalledExactlyOnceWith({ closed: true, reason: "did-navigate" });
});

test("a session cookie alone doesn't close the window, but the server is asked again and again", async () => {
  let authenticated = false;
  const stored = [sessionCookie("x".repeat(10))];
  const { ask, result } = open({ stored, checkAuth: async () => ({ authenticated }) });
  await vi.advanceTimersByTimeAsync(1500);
  expect(ask).not.toHaveBeenCalled();
  stored[0] = sessionCookie("x".repeat(11));
  await vi.advanceTimersByTimeAsync(3000);
  expect(ask).toHaveBeenCalledTimes(2);
  expect(result).not.toHaveBeenCalled();
  authenticated = true;
  await vi.advanceTimersByTimeAsync(1500);
  expect(result).toHaveBeenCalledExactlyOnceWith({ closed: true, reason: "cookie-detected" });
  await vi.advanceTimersByTimeAsync(9000);
  expect(ask).toHaveBeenCalledTimes(3);
});

test("the sign-in window waits for a confirmation for at most 5 s, and ignores a late answer", async () => {
  const answers: ((status: { authenticated: boolean }) => void)[] = [];
  const { visit, ask, result } = open({ checkAuth: () => new Promise((resolve) => answers.push(resolve)) });
  visit("/");
  visit("/app");
  expect(ask).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(5000);
  answers[0]?.({ authenticated: true });
  await vi.advanceTimersByTimeAsync(0);
  expect(result).not.toHaveBeenCalled();
  visit("/app");
  answers[1]?.({ authenticated: true });
  await vi.advanceTimersByTimeAsync(0);
  expect(result).toHaveBeenCalledOnce();
});

test("nothing happens after the user has closed the window", async () => {
  let confirm = (_status: { authenticated: boolean }) => {};
  const checkAuth = () => new Promise<{ authenticated: boolean }>((resolve) => (confirm = resolve));
  const { window, visit, result } = open({ checkAuth });
  visit("/");
  window.emit("closed");
  confirm({ authenticated: true });
  await vi.advanceTimersByTimeAsync(5000);
  expect(result).toHaveBeenCalledExactlyOnceWith({ closed: true, reason: "user-closed" });
  expect(window.destroy).not.toHaveBeenCalled();
});

test.each([
  ["/login", true],
  ["/login/callback", true],
  ["/de/register-neu", true],
  ["/loginhilfe", false],
  ["/deu/login", false],
  ["/?next=/login", false],
])("%s belongs to the sign-in: %s", (path, expected) => {
  expect(isAuthPath(APP_URL + path)).toBe(expected);
});

function cookieStore() {
  const cookies = [
    sessionCookie("secret-session"),
    { name: "theme", domain: `.${SERVER}`, path: "/app", value: "dark" },
    { name: "other", domain: "github.com", path: "/", value: "1" },
  ] as Cookie[];
  const remove = vi.fn(async (url: string, name: string) => {
    const { hostname, pathname } = new URL(url);
    const index = cookies.findIndex((cookie) => {
      return cookie.name === name && cookie.domain?.replace(".k", "k") === hostname && cookie.path === pathname;
    });
    cookies.splice(index, 1);
  });
  return { cookies, store: { get: async () => [...cookies], remove, flushStore } };
}

test("a sign-out ends the session on the server and deletes the server's cookies", async () => {
  const { cookies, store } = cookieStore();
  const fetch = vi.fn(async () => ({ ok: true, data: { csrfToken: "a&b" } }));
  expect(await logout(fetch, store)).toEqual({ ok: true });
  expect(fetch).toHaveBeenLastCalledWith(
    expect.objectContaining({ url: `${APP_URL}/api/auth/signout`, method: "POST", body: "csrfToken=a%26b&json=true" }),
  );
  expect(cookies.map(({ name }) => name)).toEqual(["other"]);
  expect(flushStore).toHaveBeenCalledAfter(store.remove);
});

test("a request that is still running at the sign-out is ended, because its answer could renew the session", async () => {
  const net = scriptedNet();
  const options = { url: APP_URL, cookies: true, cache: "no-cache", timeoutMs: 1000, maxBytes: 99 } as const;
  const answer = exchange(options, net.send);
  await logout(async () => ({ status: 500, ok: false }), cookieStore().store);
  expect(net.last().abort).toHaveBeenCalledOnce();
  expect(await answer).toMatchObject({ status: 401 });
});

test("without a CSRF token, the session cookies are deleted, too", async () => {
  const { cookies, store } = cookieStore();
  const fetch = vi.fn(async () => ({ status: 500, ok: false }));
  expect(await logout(fetch, store)).toEqual({ ok: false, error: "no_csrf" });
  expect(fetch).toHaveBeenCalledOnce();
  expect(cookies.map(({ name }) => name)).toEqual(["other"]);
});

test("the user is signed out even if the server never answers", async () => {
  const { cookies, store } = cookieStore();
  const token = { status: 200, ok: true, data: { csrfToken: "a" } };
  const fetch = vi.fn(() => new Promise<never>(() => {})).mockResolvedValueOnce(token as never);
  const result = logout(fetch, store);
  // The program may end while the sign-out still waits for the server.
  await finishLogout(store);
  expect(cookies.map(({ name }) => name)).toEqual(["other"]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await result).toEqual({ ok: true });
  expect(cookies.map(({ name }) => name)).toEqual(["other"]);
});

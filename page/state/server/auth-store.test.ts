import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AuthStatus } from "../../../src/page-api/types";
import { SettingsStore } from "../settings-store";
import { createPersistedStore } from "../storage/create-store";
import { apiRequest } from "./api-client";
import { AuthStore } from "./auth-store";

const host = {
  api: { checkAuth: vi.fn<() => Promise<AuthStatus>>() },
  auth: { login: vi.fn<() => Promise<AuthStatus>>(), logout: vi.fn(async () => ({ ok: true })) },
  bridge: { start: vi.fn(async () => ({ ok: true })), stop: vi.fn(async () => ({ ok: true })) },
};
const reload = vi.fn();
const signedOut = { authenticated: false, loading: false, userId: null };
const anna = { authenticated: true, userId: "anna" };
const expired = { authenticated: false };
const silent = { authenticated: false, error: "timeout", hasSession: true };

/** What was in memory is gone, what was stored is there. */
function loadPage(): void {
  AuthStore.setState(AuthStore.getInitialState());
  reload.mockClear();
}
const { init, resume, login, logout } = AuthStore.getState();
const signIn = (answer: AuthStatus) => {
  host.auth.login.mockResolvedValue(answer);
  return login();
};
const start = (answer: AuthStatus) => {
  loadPage();
  host.api.checkAuth.mockResolvedValue(answer);
  return init();
};

beforeEach(() => {
  vi.stubGlobal("terminal", host);
  vi.spyOn(location, "reload").mockImplementation(reload);
  localStorage.clear();
  loadPage();
});
afterEach(() => {
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

test.each<[string, AuthStatus, object, number]>([
  ["a session with a user", anna, anna, 1],
  ["a session without an id", { authenticated: true }, { authenticated: true, userId: null }, 1],
  ["no session", expired, { ...signedOut, isUnconfirmed: false }, 0],
  ["no answer, and nobody known who was here", silent, { ...signedOut, isUnconfirmed: true }, 0],
])("start with %s", async (_, answer, expected, bridgeStarts) => {
  await start(answer);
  expect(AuthStore.getState()).toMatchObject({ ...expected, loading: false });
  expect(host.bridge.start).toHaveBeenCalledTimes(bridgeStarts);
});

test("a call that fails outright leads to the login screen, not to endless loading", async () => {
  host.api.checkAuth.mockRejectedValue(new Error("gone"));
  await init();
  expect(AuthStore.getState()).toMatchObject(signedOut);
});

test.each<[string, AuthStatus, object, number]>([
  ["the same user", anna, { ...anna, isUnconfirmed: false }, 0],
  ["a session that it doesn't name", { authenticated: true }, { ...anna, isUnconfirmed: false }, 0],
  ["nothing yet", silent, { ...anna, isUnconfirmed: true }, 0],
  ["another user", { authenticated: true, userId: "bert" }, anna, 1],
  ["nobody", expired, anna, 1],
])("without a server the last user's terminal opens; then it tells of %s", async (_, answer, expected, reloads) => {
  await start(anna);
  await start(silent);
  expect(AuthStore.getState()).toMatchObject({ ...anna, loading: false, isUnconfirmed: true });
  host.api.checkAuth.mockResolvedValue(answer);
  await resume();
  expect(AuthStore.getState()).toMatchObject(expected);
  expect(reload).toHaveBeenCalledTimes(reloads);
});

test.each<[string, AuthStatus]>([
  ["his session was deleted", { ...silent, hasSession: false }],
  ["the host itself failed", { authenticated: false, error: "gone" }],
])("without a server nobody's terminal opens when %s", async (_, answer) => {
  await start(anna);
  await start(answer);
  expect(AuthStore.getState()).toMatchObject(signedOut);
});

test("a program that ended right after somebody signed in shows him nobody's terminal while the server is away", async () => {
  await start(anna);
  host.auth.login.mockReturnValue(new Promise(() => {}));
  void login();
  await start(silent);
  expect(AuthStore.getState()).toMatchObject(signedOut);
});

test.each<[string, AuthStatus, number]>([
  ["he changes his mind", expired, 0],
  ["the server goes away", silent, 0],
  ["he is back", anna, 0],
  ["somebody else comes", { authenticated: true, userId: "bert" }, 1],
  ["nobody can say who came", { authenticated: true, userId: null }, 1],
])("a user whose session ran out keeps his terminal while he signs in anew, unless %s", async (_, answer, reloads) => {
  await start(anna);
  const seen: unknown[] = [];
  const end = AuthStore.subscribe(({ authenticated, userId }) => seen.push(authenticated && userId));
  await signIn(answer);
  end();
  expect(new Set(seen)).toEqual(new Set(["anna"]));
  expect(reload).toHaveBeenCalledTimes(reloads);
  expect(AuthStore.getState().loading).toBe(reloads > 0);
});

test.each<[string, AuthStatus, number]>([
  ["the same user", anna, 0],
  ["nobody", expired, 0],
  ["another user", { authenticated: true, userId: "bert" }, 1],
])(
  "while the server can't say who has signed in, nothing goes out; then it tells of %s",
  async (_, answer, reloads) => {
    await start(anna);
    await signIn(silent);
    host.api.checkAuth.mockResolvedValue(silent);
    await resume();
    await expect(apiRequest("/api/crypto/trade/order", { method: "POST", body: {} })).rejects.toMatchObject({
      message: "signing in",
    });
    host.api.checkAuth.mockResolvedValue(answer);
    await resume();
    expect(reload).toHaveBeenCalledTimes(reloads);
    expect(AuthStore.getState()).toMatchObject({ ...anna, leaving: reloads > 0 ? "signIn" : null });
  },
);

test("with a sign-out the page goes, and what it held back is written first", async () => {
  await start(anna);
  const store = createPersistedStore({ key: "brantel-zones-v1", writeDelayMs: 1000 }, () => ({ drawing: "none" }));
  store.setState({ drawing: "anna's" });
  reload.mockImplementationOnce(() => expect(localStorage.getItem("brantel-zones-v1")).toContain("anna's"));
  await logout();
  expect(reload).toHaveBeenCalledOnce();
  expect(host.bridge.stop).toHaveBeenCalledOnce();
});

test("a session check that is overtaken by a sign-out signs nobody in again", async () => {
  let answer = (_: AuthStatus) => {};
  host.api.checkAuth.mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const check = init();
  await logout();
  answer(anna);
  await check;
  expect(AuthStore.getState().authenticated).toBe(false);
});

test("no view ever sees the next user with the former one's settings", async () => {
  await signIn(anna);
  SettingsStore.getState().setTheme("light");
  loadPage();
  const seen: unknown[] = [];
  const end = AuthStore.subscribe(({ userId }) => seen.push([userId, SettingsStore.getState().theme]));
  await signIn({ authenticated: true, userId: "bert" });
  end();
  expect(seen).toContainEqual(["bert", "dark"]);
  expect(seen).not.toContainEqual(["bert", "light"]);
});

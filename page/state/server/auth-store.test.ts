/*
 * Tests who is signed in after a start, a later session check, a sign-in and a sign-out, and when
 * the page must be reloaded. The host's answers are mocks, while the stores and `localStorage` are
 * real, because the decisions depend on the stored owner and on the mark of an incomplete sign-in.
 * A typical test starts as one user, loads the page again or signs in with another answer, and
 * then compares the state and the number of reloads. The reload is a mock too, so the old state
 * can still be read after it.
 */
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
/**
 * The server didn't answer, but the main process still has a session. This is the answer with
 * which the last user's terminal may open unconfirmed.
 */
const silent = { authenticated: false, error: "timeout", hasSession: true };

/** Simulates a reload of the page: resets the store, but keeps the stored data. */
function loadPage(): void {
  // Only the state is reset. The variables inside the store, such as `changes`, live on, unlike
  // after a real reload.
  AuthStore.setState(AuthStore.getInitialState());
  reload.mockClear();
}
/**
 * These functions work on the store through `set` and `get`, so they stay usable after each reset
 * of the state.
 */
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
  // The storage must be empty before each test, or the owner stored by the previous test could
  // open a terminal.
  localStorage.clear();
  loadPage();
});
afterEach(() => {
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

test.each<[string, AuthStatus, object, number]>([
  ["a session with a user", anna, anna, 1],
  ["a session without a user id", { authenticated: true }, { authenticated: true, userId: null }, 1],
  ["no session", expired, { ...signedOut, isUnconfirmed: false }, 0],
  ["no answer and no earlier user", silent, { ...signedOut, isUnconfirmed: true }, 0],
])("a start with %s", async (_, answer, expected, bridgeStarts) => {
  await start(answer);
  expect(AuthStore.getState()).toMatchObject({ ...expected, loading: false });
  expect(host.bridge.start).toHaveBeenCalledTimes(bridgeStarts);
});

test("if the session check fails, the page shows the sign-in screen instead of loading forever", async () => {
  host.api.checkAuth.mockRejectedValue(new Error("gone"));
  await init();
  expect(AuthStore.getState()).toMatchObject(signedOut);
});

test.each<[string, AuthStatus, object, number]>([
  ["the same user", anna, { ...anna, isUnconfirmed: false }, 0],
  ["a session without a user id", { authenticated: true }, { ...anna, isUnconfirmed: false }, 0],
  ["still no answer", silent, { ...anna, isUnconfirmed: true }, 0],
  ["another user", { authenticated: true, userId: "bert" }, anna, 1],
  ["nobody is signed in", expired, anna, 1],
])("the last user's terminal opens while the server is silent; later: %s", async (_, answer, expected, reloads) => {
  // The first start makes anna the owner of the storage. The second start gets no answer from the
  // server, so it can know her only from there.
  await start(anna);
  await start(silent);
  expect(AuthStore.getState()).toMatchObject({ ...anna, loading: false, isUnconfirmed: true });
  host.api.checkAuth.mockResolvedValue(answer);
  await resume();
  expect(AuthStore.getState()).toMatchObject(expected);
  expect(reload).toHaveBeenCalledTimes(reloads);
});

// `resume` checks the session in both cases: the first user has no id, and the sign-in screen is
// unconfirmed. With a named and confirmed user, it would return without asking.
test.each<[string, AuthStatus, boolean]>([
  ["the terminal of an unnamed user", { authenticated: true }, true],
  ["the sign-in screen", silent, false],
])("%s stays if the server says that nobody is signed in", async (_, answer, authenticated) => {
  await start(answer);
  host.api.checkAuth.mockResolvedValue(expired);
  await resume();
  expect(AuthStore.getState()).toMatchObject({ authenticated, loading: false, isUnconfirmed: false });
  expect(reload).not.toHaveBeenCalled();
});

test.each<[string, AuthStatus]>([
  ["the session was deleted", { ...silent, hasSession: false }],
  ["the main process failed", { authenticated: false, error: "gone" }],
])("while the server is silent, no terminal opens if %s", async (_, answer) => {
  await start(anna);
  await start(answer);
  expect(AuthStore.getState()).toMatchObject(signedOut);
});

test("while the server is silent, no terminal opens after the program ended during a sign-in", async () => {
  await start(anna);
  // This sign-in never ends, so the storage entry that `login` writes before it asks the host is
  // still there at the next start. It keeps anna's terminal closed, although she is the stored
  // owner and a session exists.
  host.auth.login.mockReturnValue(new Promise(() => {}));
  void login();
  await start(silent);
  expect(AuthStore.getState()).toMatchObject(signedOut);
});

test.each<[string, AuthStatus, number]>([
  ["stays open if the user cancels", expired, 0],
  ["stays open if the server is silent", silent, 0],
  ["stays open for the same user", anna, 0],
  ["closes for another user", { authenticated: true, userId: "bert" }, 1],
  ["closes if the server doesn't name the user", { authenticated: true, userId: null }, 1],
])("at a new sign-in after the session expired, the terminal %s", async (_, answer, reloads) => {
  await start(anna);
  const seen: unknown[] = [];
  // Records what a view would see at each change. A short visit to the sign-in screen would add
  // false, and another user would add a second name, even if the final state were right.
  const end = AuthStore.subscribe(({ authenticated, userId }) => seen.push(authenticated && userId));
  await signIn(answer);
  end();
  expect(new Set(seen)).toEqual(new Set(["anna"]));
  expect(reload).toHaveBeenCalledTimes(reloads);
  // Before a reload, `loading` stays true, so the old terminal doesn't look ready while the page
  // closes.
  expect(AuthStore.getState().loading).toBe(reloads > 0);
});

test.each<[string, AuthStatus, number]>([
  ["the same user", anna, 0],
  ["nobody", expired, 0],
  ["another user", { authenticated: true, userId: "bert" }, 1],
])("after a sign-in, no request is sent until the server says who signed in: %s", async (_, answer, reloads) => {
  await start(anna);
  // Without an answer, `leaving` stays "signIn", and a silent `resume` doesn't reset it either. So
  // `apiRequest` refuses the order before it looks for the host's `fetch`, which this mock doesn't
  // have.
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
});

test("a sign-out writes all pending changes before it reloads the page", async () => {
  await start(anna);
  // The delay of one second keeps the change in memory at the time of the sign-out, so it is
  // stored only if the sign-out itself writes it.
  const store = createPersistedStore({ key: "brantel-zones-v1", writeDelayMs: 1000 }, () => ({ drawing: "none" }));
  store.setState({ drawing: "anna's" });
  // The check runs inside the reload, because a check after `logout` couldn't show that the write
  // came first.
  reload.mockImplementationOnce(() => expect(localStorage.getItem("brantel-zones-v1")).toContain("anna's"));
  await logout();
  expect(reload).toHaveBeenCalledOnce();
  expect(host.bridge.stop).toHaveBeenCalledOnce();
});

test("a session check that began before a sign-out doesn't sign the user in again", async () => {
  let answer = (_: AuthStatus) => {};
  host.api.checkAuth.mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  // The check notes the number of changes when it begins. The sign-out raises that number, so
  // anna's late answer is dropped.
  const check = init();
  await logout();
  answer(anna);
  await check;
  expect(AuthStore.getState().authenticated).toBe(false);
});

test("no view gets the next user together with the previous user's settings", async () => {
  await signIn(anna);
  SettingsStore.getState().setTheme("light");
  // Resets the signed-in user but keeps anna's stored settings. Otherwise, bert's sign-in would
  // reload the page instead of opening his terminal.
  loadPage();
  const seen: unknown[] = [];
  const end = AuthStore.subscribe(({ userId }) => seen.push([userId, SettingsStore.getState().theme]));
  await signIn({ authenticated: true, userId: "bert" });
  end();
  // The storage must pass to bert before the state names him. In the opposite order, the first
  // view of bert would still get anna's light theme.
  expect(seen).toContainEqual(["bert", "dark"]);
  expect(seen).not.toContainEqual(["bert", "light"]);
});

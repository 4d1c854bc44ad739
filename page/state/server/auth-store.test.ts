import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AuthStatus } from "../../../src/page-api/types";
import { SettingsStore } from "../settings-store";
import { AuthStore } from "./auth-store";

const host = {
  api: { checkAuth: vi.fn<() => Promise<AuthStatus>>() },
  auth: { login: vi.fn<() => Promise<AuthStatus>>(), logout: vi.fn(async () => ({ ok: true })) },
  bridge: { start: vi.fn(async () => ({ ok: true })), stop: vi.fn(async () => ({ ok: true })) },
};
const signedOut = { authenticated: false, loading: false, userId: null };

beforeEach(() => vi.stubGlobal("terminal", host));
afterEach(() => {
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

test.each([
  ["a session with a user", { authenticated: true, userId: "u1" }, { authenticated: true, userId: "u1" }, 1],
  ["a session without an id", { authenticated: true }, { authenticated: true, userId: null }, 1],
  ["no answer from the server", { authenticated: false, error: "timeout", userId: "u1" }, signedOut, 0],
])("start with %s", async (_, answer, expected, bridgeStarts) => {
  host.api.checkAuth.mockResolvedValue(answer as AuthStatus);
  await AuthStore.getState().init();
  expect(AuthStore.getState()).toMatchObject({ ...expected, loading: false });
  expect(host.bridge.start).toHaveBeenCalledTimes(bridgeStarts);
});

test("a call that fails outright leads to the login screen, not to endless loading", async () => {
  host.api.checkAuth.mockRejectedValue(new Error("gone"));
  await AuthStore.getState().init();
  expect(AuthStore.getState()).toMatchObject(signedOut);
});

test("a start before the network is there is made good as soon as the server can be asked", async () => {
  vi.useFakeTimers();
  const answers: ((status: AuthStatus) => void)[] = [];
  host.api.checkAuth.mockImplementation(() => new Promise((resolve) => answers.push(resolve)));
  const { init, resume, logout } = AuthStore.getState();
  const start = init();
  // The server takes the question and says nothing: the window must not stay empty meanwhile.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(AuthStore.getState()).toMatchObject(signedOut);
  const signedIn = { authenticated: true, userId: "u1", loading: false };
  const second = resume();
  void resume();
  expect(answers).toHaveLength(2);
  answers[1]?.({ authenticated: true, userId: "u1" });
  await second;
  expect(AuthStore.getState()).toMatchObject(signedIn);
  answers[0]?.({ authenticated: false, error: "timeout" });
  await start;
  expect(AuthStore.getState()).toMatchObject(signedIn);
  vi.useRealTimers();

  await logout();
  await resume();
  expect(answers).toHaveLength(2);
});

test("a session check that is overtaken by a sign-out signs nobody in again", async () => {
  let answer = (_: AuthStatus) => {};
  host.api.checkAuth.mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const check = AuthStore.getState().init();
  await AuthStore.getState().logout();
  answer({ authenticated: true, userId: "u1" });
  await check;
  expect(AuthStore.getState()).toMatchObject(signedOut);
  expect(host.bridge.stop).toHaveBeenCalledTimes(1);
});

test("no view ever sees the next user with the former one's settings", async () => {
  const login = async (userId: string) => {
    host.auth.login.mockResolvedValue({ authenticated: true, userId });
    await AuthStore.getState().login();
  };
  await login("anna");
  SettingsStore.getState().setTheme("light");
  const seen: unknown[] = [];
  const end = AuthStore.subscribe(({ userId }) => seen.push([userId, SettingsStore.getState().theme]));
  await login("bert");
  end();
  expect(seen).toContainEqual(["bert", "dark"]);
  expect(seen).not.toContainEqual(["bert", "light"]);
});

import type { TerminalApi } from "../../src/page-api/terminal";
import type { ApiFetchRequest, ApiFetchResult } from "../../src/page-api/types";
import { AuthStore } from "./server/auth-store";
import type { PersistedStore } from "./storage/create-store";

/** Installs a fake main process with only the given functions. All others are missing, as in a plain browser. */
export function installHost(parts: { [G in keyof TerminalApi]?: Partial<TerminalApi[G]> }): void {
  // Forget what the former server has confirmed, because tests use the same order ids again.
  AuthStore.setState({});
  window.terminal = parts as TerminalApi;
}

/** Creates a push channel of the fake main process. `send` calls all listeners. */
export function pushChannel<T>() {
  const callbacks = new Set<(value: T) => void>();
  return {
    on: (callback: (value: T) => void) => {
      callbacks.add(callback);
      return () => callbacks.delete(callback);
    },
    send: (value: T) => {
      for (const callback of callbacks) callback(value);
    },
    get listeners() {
      return callbacks.size;
    },
  };
}

/** Stores a record and loads it, as at the start of the program. Returns the store's state. */
export function stateFrom<S>(store: PersistedStore<S>, state: unknown, version = 0): S {
  localStorage.setItem(store.storageKey, JSON.stringify({ state, version }));
  store.rehydrate();
  return store.getState();
}

/** Returns the parts of the fake main process that sign-in and sign-out need. `fetch` answers for the server. */
export const hostWithUsers = (
  fetch: TerminalApi["api"]["fetch"],
  status: TerminalApi["api"]["checkAuth"],
): { [G in keyof TerminalApi]?: object } => ({
  api: { fetch, checkAuth: status },
  auth: { login: status, logout: async () => ({ ok: true }) },
  bridge: { start: async () => ({ ok: true }), stop: async () => ({ ok: true }) },
});

type Answer = unknown | Promise<unknown>;

/** Creates a fake server. Each route returns its answer, or throws an HTTP status. `asked` lists all requests. */
export function serverOf(routes: Record<string, (request: ApiFetchRequest) => Answer>) {
  const asked: string[] = [];
  const fetch = async (request: ApiFetchRequest): Promise<ApiFetchResult> => {
    const { pathname } = new URL(request.url);
    asked.push(`${request.method} ${request.url.slice(new URL(request.url).origin.length)}`);
    try {
      return { status: 200, ok: true, data: await routes[pathname]?.(request) };
    } catch (status) {
      return { status: Number(status), ok: false, data: { error: "refused" } };
    }
  };
  return { asked, fetch };
}

/** Creates a promise that resolves when the test calls `settle`. */
export function later<T>() {
  let settle: (value: T) => void = () => {};
  const promise = new Promise<T>((resolve) => {
    settle = resolve;
  });
  return { promise, settle: (value: T) => settle(value) };
}

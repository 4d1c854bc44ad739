import type { TerminalApi } from "../../src/page-api/terminal";
import type { ApiFetchRequest, ApiFetchResult } from "../../src/page-api/types";
import type { PersistedStore } from "./storage/create-store";

/** A host for tests that offers only what is given; everything else is missing, as outside the program. */
export function installHost(parts: { [G in keyof TerminalApi]?: Partial<TerminalApi[G]> }): void {
  window.terminal = parts as TerminalApi;
}

/** One push channel of the host. */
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

/** A store's state as at a start with this record in the storage. */
export function stateFrom<S>(store: PersistedStore<S>, state: unknown, version = 0): S {
  localStorage.setItem(store.storageKey, JSON.stringify({ state, version }));
  store.rehydrate();
  return store.getState();
}

/** What the host needs for users to sign in and out, with the server behind it. */
export const hostWithUsers = (
  fetch: TerminalApi["api"]["fetch"],
  status: TerminalApi["api"]["checkAuth"],
): { [G in keyof TerminalApi]?: object } => ({
  api: { fetch, checkAuth: status },
  auth: { login: status, logout: async () => ({ ok: true }) },
  bridge: { start: async () => ({ ok: true }), stop: async () => ({ ok: true }) },
});

type Answer = unknown | Promise<unknown>;

/** Answers the server's routes by path; a route may fail with the status it throws. Keeps what was asked. */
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

/** An answer that comes when the test says so. */
export function later<T>() {
  let settle: (value: T) => void = () => {};
  const promise = new Promise<T>((resolve) => {
    settle = resolve;
  });
  return { promise, settle: (value: T) => settle(value) };
}

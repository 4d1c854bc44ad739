import type { AuthStatus } from "../../../src/page-api/types";
import { createStore } from "../storage/create-store";
import { endUnnamedStorage, handStorageTo, UNNAMED } from "../storage/user-storage";

interface AuthState {
  authenticated: boolean;
  /** True while a session check, sign-in or sign-out runs, and until the first check has ended. */
  loading: boolean;
  userId: string | null;
  init(): Promise<void>;
  /** For when the server shows that there is a session: takes it up if the start could not ask for it. */
  resume(): Promise<void>;
  login(): Promise<void>;
  logout(): Promise<void>;
}

/** A server that accepts the question and never answers it must not keep the window empty. */
const START_PATIENCE_MS = 15_000;

export const AuthStore = createStore<AuthState>((set) => {
  /** Raised by every sign-in, sign-out and verdict: a session check that began before one says nothing any more. */
  let changes = 0;
  /** No network at the start: the user may be signed in all the same. */
  let isOpen = false;
  let isResuming = false;

  const enter = (answer: AuthStatus | undefined, isSignIn: boolean) => {
    const authenticated = Boolean(answer?.authenticated);
    const userId = (authenticated && answer?.userId) || null;
    if (authenticated && isSignIn) endUnnamedStorage();
    // Only within one session the stores may stay with their last owner until the server names the user.
    if (userId || (authenticated && isSignIn)) handStorageTo(userId ?? UNNAMED);
    isOpen = !authenticated && (!answer || answer.error !== undefined);
    if (!isOpen) changes += 1;
    set({ authenticated, userId, loading: false });
    if (authenticated) requestBridgeStart();
  };
  const checkSession = async () => {
    const asked = changes;
    const answer = await outcome(() => window.terminal?.api.checkAuth());
    if (asked === changes) enter(answer, false);
  };
  return {
    authenticated: false,
    loading: true,
    userId: null,
    init: async () => {
      const asked = changes;
      isOpen = true;
      set({ loading: true });
      const limit = setTimeout(() => asked === changes && set({ loading: false }), START_PATIENCE_MS);
      await checkSession();
      clearTimeout(limit);
    },
    resume: async () => {
      if (!isOpen || isResuming) return;
      isResuming = true;
      await checkSession();
      isResuming = false;
    },
    login: async () => {
      changes += 1;
      isOpen = false;
      set({ loading: true });
      enter(await outcome(() => window.terminal?.auth.login()), true);
    },
    logout: async () => {
      changes += 1;
      isOpen = false;
      set({ loading: true });
      await outcome(() => window.terminal?.auth.logout());
      set({ authenticated: false, loading: false, userId: null });
      requestBridgeStop();
    },
  };
});

export function requestBridgeStart(): void {
  void outcome(() => window.terminal?.bridge.start());
}

export function requestBridgeStop(): void {
  void outcome(() => window.terminal?.bridge.stop());
}

/** Nothing for a failed call: the page must get out of its loading view whatever the host does. */
async function outcome<T>(call: () => Promise<T> | undefined): Promise<T | undefined> {
  try {
    return await call();
  } catch {
    return undefined;
  }
}

import type { AuthStatus } from "../../src/page-api/types";
import { createStore } from "./create-store";
import { handStorageTo } from "./user-storage";

interface AuthState {
  authenticated: boolean;
  /** True while a session check, sign-in or sign-out runs, and until the first check has ended. */
  loading: boolean;
  userId: string | null;
  init(): Promise<void>;
  login(): Promise<void>;
  logout(): Promise<void>;
}

export const AuthStore = createStore<AuthState>((set) => {
  /** Raised by every sign-in and sign-out: a session check that began before one says nothing any more. */
  let changes = 0;
  const enter = async (ask: () => Promise<AuthStatus> | undefined, ownChange: 0 | 1) => {
    changes += ownChange;
    const asked = changes;
    set({ loading: true });
    const answer = await outcome(ask);
    if (!ownChange && asked !== changes) return;
    const authenticated = Boolean(answer?.authenticated);
    const userId = (authenticated && answer?.userId) || null;
    if (userId) handStorageTo(userId);
    set({ authenticated, userId, loading: false });
    if (authenticated) requestBridgeStart();
  };
  return {
    authenticated: false,
    loading: true,
    userId: null,
    init: () => enter(() => window.terminal?.api.checkAuth(), 0),
    login: () => enter(() => window.terminal?.auth.login(), 1),
    logout: async () => {
      changes += 1;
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

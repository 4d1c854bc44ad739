import type { AuthStatus } from "../../../src/page-api/types";
import { createStore, flushWrites } from "../storage/create-store";
import { readText, writeText } from "../storage/local-storage";
import { endUnnamedStorage, handStorageTo, storageOwner, UNNAMED } from "../storage/user-storage";
import { isClear, type ShownSession, sessionStep } from "./session-step";

interface AuthState extends ShownSession {
  /** True while a session check, sign-in or sign-out runs, and until the first check has ended. */
  loading: boolean;
  init(): Promise<void>;
  /** Call when the server may be reachable again. Checks the session if the server hasn't named the user yet. */
  resume(): Promise<void>;
  login(): Promise<void>;
  logout(): Promise<void>;
}

/** The key of a storage entry that exists while a sign-in isn't complete, even after a reload of the page. */
const NEW_SESSION_KEY = "terminal.new-session";

export const AuthStore = createStore<AuthState>((set, get) => {
  /**
   * Counts the sign-ins, the sign-outs and the answers that say who is signed in. If this number changes during a
   * session check, the result of the check is ignored.
   */
  let changes = 0;
  let isResuming = false;

  const enter = (answer: AuthStatus | undefined, isSignIn: boolean) => {
    const shown = get();
    const isNew = isSignIn || readText(NEW_SESSION_KEY) !== null;
    const owner = storageOwner() || null;
    const idle = { loading: false, leaving: null };
    if (isClear(answer)) changes += 1;
    switch (sessionStep(answer, shown, { isNew, owner })) {
      case "keepWaiting":
        // Don't reset `leaving`. During a sign-in, it makes `apiRequest` refuse all requests, and this must go on until
        // the server has said who the user is.
        return set({ loading: false, isUnconfirmed: shown.isUnconfirmed || isNew });
      case "openUnconfirmed":
        set({ ...idle, authenticated: true, userId: owner, isUnconfirmed: true });
        return requestBridgeStart();
      case "showSignIn":
        return set({ ...idle, isUnconfirmed: true });
      case "stay":
        writeText(NEW_SESSION_KEY, null);
        return set({ ...idle, isUnconfirmed: false });
      case "closeForNobody":
        writeText(NEW_SESSION_KEY, null);
        return leavePage();
      case "closeForOther":
        // Store that a sign-in isn't complete. Otherwise, if the server doesn't answer after the reload, the page would
        // open the former user's terminal again.
        writeText(NEW_SESSION_KEY, "");
        return leavePage();
      case "open": {
        const userId = answer?.userId || null;
        if (isNew) endUnnamedStorage();
        // If the server doesn't name the user, the stores keep their owner. But after a new sign-in, the user may be
        // somebody else, so the stores then belong to an unnamed user.
        if (userId || isNew) handStorageTo(userId ?? UNNAMED);
        writeText(NEW_SESSION_KEY, null);
        set({ ...idle, authenticated: true, userId: userId ?? shown.userId, isUnconfirmed: false });
        return requestBridgeStart();
      }
    }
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
    leaving: null,
    isUnconfirmed: false,
    init: async () => {
      set({ loading: true });
      await checkSession();
    },
    resume: async () => {
      const { authenticated, loading, userId, isUnconfirmed } = get();
      if (isResuming || loading || !(isUnconfirmed || (authenticated && userId === null))) return;
      isResuming = true;
      await checkSession();
      isResuming = false;
    },
    login: async () => {
      changes += 1;
      set({ loading: true, leaving: "signIn" });
      writeText(NEW_SESSION_KEY, "");
      enter(await outcome(() => window.terminal?.auth.login()), true);
      void outcome(() => window.terminal?.status?.refresh());
    },
    logout: async () => {
      changes += 1;
      set({ loading: true, leaving: "signOut" });
      await outcome(() => window.terminal?.auth.logout());
      requestBridgeStop();
      leavePage();
    },
  };
});

/** Stores all pending changes, then reloads the page, so that no data of the current user stays in memory. */
function leavePage(): void {
  // Stop the stream, because it would send the current user's exchange positions to the next page.
  void outcome(() => window.terminal?.cryptoStrom?.stop());
  flushWrites();
  location.reload();
}

export function requestBridgeStart(): void {
  void outcome(() => window.terminal?.bridge.start());
}

export function requestBridgeStop(): void {
  void outcome(() => window.terminal?.bridge.stop());
}

/** Returns undefined if the call fails, so that an error in the main process doesn't leave the page loading forever. */
async function outcome<T>(call: () => Promise<T> | undefined): Promise<T | undefined> {
  try {
    return await call();
  } catch {
    return undefined;
  }
}

import type { AuthStatus } from "../../../src/page-api/types";
import { createStore, flushWrites } from "../storage/create-store";
import { readText, writeText } from "../storage/local-storage";
import { endUnnamedStorage, handStorageTo, storageOwner, UNNAMED } from "../storage/user-storage";

interface AuthState {
  authenticated: boolean;
  /** True while a session check, sign-in or sign-out runs, and until the first check has ended. */
  loading: boolean;
  userId: string | null;
  /** What the user of this page is doing to his session. A sign-in lasts until the server has said whose it is now. */
  leaving: "signIn" | "signOut" | null;
  /** The server could not be asked yet. Whoever is shown all the same was signed in here last. */
  isUnconfirmed: boolean;
  init(): Promise<void>;
  /** For when the server can be asked again: makes up for a start at which it didn't say who is signed in. */
  resume(): Promise<void>;
  login(): Promise<void>;
  logout(): Promise<void>;
}

/** Stands from a sign-in until the stores are that user's: until then the session may be another's than they are. */
const NEW_SESSION_KEY = "terminal.new-session";

export const AuthStore = createStore<AuthState>((set, get) => {
  /** Raised by every sign-in, sign-out and verdict: a session check that began before one says nothing any more. */
  let changes = 0;
  let isResuming = false;

  const enter = (answer: AuthStatus | undefined, isSignIn: boolean) => {
    const isNew = isSignIn || readText(NEW_SESSION_KEY) !== null;
    const { authenticated: isOpen, userId: shown, leaving, isUnconfirmed } = get();
    const owner = storageOwner() || null;
    const idle = { loading: false, leaving: null };
    if (!answer || (!answer.authenticated && answer.error !== undefined)) {
      if (isOpen) return set({ loading: false, isUnconfirmed: isUnconfirmed || isNew });
      const isOwners = answer?.hasSession && !isNew && owner !== null;
      set({ ...idle, isUnconfirmed: true, ...(isOwners && { authenticated: true, userId: owner }) });
      if (isOwners) requestBridgeStart();
      return;
    }
    changes += 1;
    if (!answer.authenticated) {
      writeText(NEW_SESSION_KEY, null);
      if (isOpen && isUnconfirmed && !leaving) return leavePage();
      // A session that ran out takes nothing from its user: his accounts on this computer need no server.
      return set({ ...idle, isUnconfirmed: false });
    }
    const userId = answer.userId || null;
    const isOther = isNew
      ? userId === null || userId !== shown
      : userId !== null && userId !== (shown ?? owner ?? userId);
    if (isOpen && isOther) {
      writeText(NEW_SESSION_KEY, "");
      return leavePage();
    }
    if (isNew) endUnnamedStorage();
    // Only within one session the stores may stay with their last owner until the server names the user.
    if (userId || isNew) handStorageTo(userId ?? UNNAMED);
    writeText(NEW_SESSION_KEY, null);
    set({ ...idle, authenticated: true, userId: userId ?? shown, isUnconfirmed: false });
    requestBridgeStart();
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

/**
 * Another user, or nobody, comes after the one of this page. What must last of him is written; all else, wherever it is
 * kept, goes with the page.
 */
function leavePage(): void {
  // The host would go on handing what it reads for him to the next page.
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

/** Nothing for a failed call: the page must get out of its loading view whatever the host does. */
async function outcome<T>(call: () => Promise<T> | undefined): Promise<T | undefined> {
  try {
    return await call();
  } catch {
    return undefined;
  }
}

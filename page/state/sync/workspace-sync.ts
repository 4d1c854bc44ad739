import { keepAsking } from "../poll";
import { AuthStore } from "../server/auth-store";
import { workspacesApi } from "../server/user-and-market-routes";
import { isRecord } from "../storage/create-store";
import { handStorageTo, storageOwner } from "../storage/user-storage";
import { closeLayouts, openLayouts, restoreLayouts } from "../workspace/layout-autosave";

import { copies, registerServerCopy } from "./registry";
import { settingsCopy } from "./settings-bag";
import { keepUserCopy, type UserCopy } from "./user-copy";

interface Session {
  /** Null while the host could not say who is signed in. */
  userId: string | null;
  end(): void;
}

let started = false;
let session: Session | null = null;

/**
 * Keeps the user's drawings, favourites, settings and layouts in step with his copies on the server, whoever is signed
 * in. To be called after a sign-in; every later call does nothing.
 */
export function startWorkspaceSync(): void {
  if (started) return;
  started = true;
  registerServerCopy(settingsCopy);
  AuthStore.subscribe(followUser);
  followUser();
}

function followUser(): void {
  const { authenticated, loading, userId } = AuthStore.getState();
  // While a sign-in or sign-out runs, nobody knows whose cookies a request would carry.
  const signedIn = authenticated && !loading;
  if (signedIn && session?.userId === userId) return;
  session?.end();
  session = signedIn ? openSession(userId) : null;
}

function openSession(userId: string | null): Session {
  const endings = [closeLayouts];
  const waiting = new Map<string, UserCopy>();
  let workspaces: ReadonlyMap<string, unknown> | null = null;

  openLayouts();
  // Views bring their stores along when they are first shown: a copy may come long after the list was read.
  const unfollow = copies.follow((copy) => {
    const { name, route } = copy;
    const kept = keepUserCopy(copy, userId ?? storageOwner() ?? "");
    endings.push(kept.end);
    if (userId === null) return;
    if (route) endings.push(keepAsking(route.load, kept.serverCopyRead));
    else if (workspaces) kept.serverCopyRead(workspaces.get(name));
    else waiting.set(name, kept);
  });
  const onWorkspaces = (answer: ReadonlyMap<string, unknown>) => {
    workspaces = answer;
    for (const [name, kept] of waiting) kept.serverCopyRead(answer.get(name));
    restoreLayouts(answer);
  };
  endings.push(
    unfollow,
    userId === null ? keepAsking(askUserId, identifyUser) : keepAsking(readWorkspaces, onWorkspaces),
  );
  return {
    userId,
    end: () => {
      for (const end of endings) end();
    },
  };
}

/** By name. An answer without a list is a failure: taken for an empty one, it would have the server's copies replaced. */
async function readWorkspaces(): Promise<ReadonlyMap<string, unknown>> {
  const answer: unknown = await workspacesApi.list();
  if (!isRecord(answer) || !Array.isArray(answer.workspaces)) throw new Error("no workspace list");
  return new Map(
    answer.workspaces
      .filter((entry) => isRecord(entry) && entry.config != null)
      .map(({ name, config }) => [name, config]),
  );
}

async function askUserId(): Promise<string> {
  const answer = await window.terminal?.api.checkAuth();
  if (!answer?.userId) throw new Error("user unknown");
  return answer.userId;
}

function identifyUser(userId: string): void {
  const owner = storageOwner();
  // Another user than the one whose state is on the screen: whatever began with the sign-in must end before his comes.
  if (owner !== null && owner !== userId) {
    AuthStore.setState({ authenticated: false, loading: true });
    return void AuthStore.getState().init();
  }
  handStorageTo(userId);
  AuthStore.setState({ userId });
}

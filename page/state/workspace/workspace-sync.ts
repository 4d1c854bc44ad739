import { t } from "../../texts";
import { toast } from "../../ui/toast";
import { endOfAll } from "../end-of-all";
import { keepAsking } from "../poll";
import { AuthStore } from "../server/auth-store";
import { openBase } from "../storage/copy-base";
import { followCopies } from "../storage/server-copies";
import { storageOwner, UNNAMED } from "../storage/user-storage";
import { readWorkspaces } from "../sync/read-workspaces";
import { closeLayouts, openLayouts, restoreLayouts } from "./layout-autosave";
import "../sync/settings-bag";
import { keepUserCopy } from "../sync/user-copy";

/** Most often the server names the user with the first repetition. */
const UNNAMED_PATIENCE_MS = 10_000;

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
  AuthStore.subscribe(followUser);
  followUser();
}

function followUser(): void {
  const { authenticated, loading, userId } = AuthStore.getState();
  // While a sign-in or sign-out runs, nobody knows whose cookies a request would carry.
  const signedIn = authenticated && !loading;
  if (signedIn && session?.userId === userId) return;
  session?.end();
  session = signedIn ? { userId, end: userId === null ? openUnnamedSession() : openSession() } : null;
}

/** Answers how to end it. */
function openSession(): () => void {
  openLayouts();
  const ends = [closeLayouts, keepAsking(readWorkspaces, restoreLayouts)];
  // Views bring their stores along when they are first shown: a copy may come long after the sign-in.
  ends.push(followCopies((copy) => ends.push(keepUserCopy(copy))));
  return endOfAll(ends);
}

/** Nothing is sent, and what changes is remembered, until it is known whose work it is. */
function openUnnamedSession(): () => void {
  openLayouts();
  return endOfAll([closeLayouts, followCopies(openBase), keepAsking(identifyUser, () => {}), tellUnnamed()]);
}

/** After a sign-in the user misses his work, and what he does instead is his only if he stays. */
function tellUnnamed(): () => void {
  if (storageOwner() !== UNNAMED) return () => {};
  const id = "unnamed-user";
  const show = () => toast.show({ id, tone: "warning", duration: null, text: t("sync.unnamed") });
  const timer = setTimeout(show, UNNAMED_PATIENCE_MS);
  return () => {
    clearTimeout(timer);
    toast.dismiss(id);
  };
}

async function identifyUser(): Promise<void> {
  await AuthStore.getState().resume();
  if (AuthStore.getState().userId === null) throw new Error("user unknown");
}

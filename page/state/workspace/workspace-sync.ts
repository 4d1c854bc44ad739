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

/** The warning about an unknown user is delayed, because the server usually names the user when it is asked again. */
const UNNAMED_PATIENCE_MS = 10_000;

interface Session {
  /** Null while it isn't known which user is signed in. */
  userId: string | null;
  end(): void;
}

let started = false;
let session: Session | null = null;

/**
 * Keeps drawings, favourites, settings and layouts in sync with the server, for the signed-in user and for everyone who
 * signs in later. Call after a sign-in. Later calls do nothing.
 */
export function startWorkspaceSync(): void {
  if (started) return;
  started = true;
  AuthStore.subscribe(followUser);
  followUser();
}

function followUser(): void {
  const { authenticated, loading, userId } = AuthStore.getState();
  // While a sign-in or sign-out is running, a request could carry the cookies of another user.
  const signedIn = authenticated && !loading;
  if (signedIn && session?.userId === userId) return;
  session?.end();
  session = signedIn ? { userId, end: userId === null ? openUnnamedSession() : openSession() } : null;
}

/**
 * Starts to sync the user's data with the server. The user's id must be known. Returns a function that ends the sync.
 */
function openSession(): () => void {
  openLayouts();
  const ends = [closeLayouts, keepAsking(readWorkspaces, restoreLayouts)];
  // Also sync the stores that are loaded later: many are loaded only when a component first needs them, which can be
  // long after the sign-in.
  ends.push(followCopies((copy) => ends.push(keepUserCopy(copy))));
  return endOfAll(ends);
}

/**
 * Prepares the sync while the user's id isn't known. Uploads nothing, but remembers the current values. So the user's
 * changes can be recognised and uploaded once the id is known. Returns a function that ends this.
 */
function openUnnamedSession(): () => void {
  openLayouts();
  return endOfAll([closeLayouts, followCopies(openBase), keepAsking(identifyUser, () => {}), tellUnnamed()]);
}

/**
 * Warns the user after a new sign-in if the server doesn't say who the user is. The user's data is missing meanwhile,
 * and changes would be lost at sign-out.
 */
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

import type { AuthStatus } from "../../../src/page-api/types";

/** What the page shows of the user's session. */
export interface ShownSession {
  /** True if the terminal is open, false if the sign-in screen is shown. */
  authenticated: boolean;
  /** The user whose terminal is open. Null if the server hasn't named the user. */
  userId: string | null;
  /** Set while the user signs in or out. A sign-in lasts until the server has said who is signed in now. */
  leaving: "signIn" | "signOut" | null;
  /** True if the server hasn't confirmed who is signed in. An open terminal then shows the last known user's data. */
  isUnconfirmed: boolean;
}

interface StoredSession {
  /** True from the start of a sign-in until the stores contain the data of the user who signed in. */
  isNew: boolean;
  /** The user whose data the stores contain. Null if the user is unknown. */
  owner: string | null;
}

/** What the page does after a session check or a sign-in. */
export type SessionStep =
  /** The server didn't say who is signed in. The open terminal stays open until the server answers this question. */
  | "keepWaiting"
  /**
   * The server didn't say who is signed in, but the last user is known and still has a session on this computer. The
   * page opens this user's terminal.
   */
  | "openUnconfirmed"
  /**
   * The server didn't say who is signed in, and there is no known user with a session on this computer. The page shows
   * the sign-in screen.
   */
  | "showSignIn"
  /**
   * Nobody is signed in. The sign-in screen or the open terminal stays. The terminal can stay open because the accounts
   * on this computer need no server.
   */
  | "stay"
  /** Nobody is signed in, and the server has never confirmed the terminal's user. So the terminal closes. */
  | "closeForNobody"
  /** The open terminal closes, because another user is signed in. */
  | "closeForOther"
  /** The terminal of the signed-in user opens, or stays open. */
  | "open";

/** Returns true if the answer says who is signed in, or that nobody is. */
export const isClear = (answer: AuthStatus | undefined): boolean =>
  Boolean(answer && (answer.authenticated || answer.error === undefined));

export function sessionStep(answer: AuthStatus | undefined, shown: ShownSession, stored: StoredSession): SessionStep {
  const isOpen = shown.authenticated;
  if (!isClear(answer)) {
    if (isOpen) return "keepWaiting";
    return answer?.hasSession && !stored.isNew && stored.owner !== null ? "openUnconfirmed" : "showSignIn";
  }
  // If a session has expired, the terminal stays open, because the accounts on this computer need no server. But close
  // the terminal if the server has never confirmed its user.
  if (!answer?.authenticated) return isOpen && shown.isUnconfirmed && !shown.leaving ? "closeForNobody" : "stay";
  return isOpen && !isSameUser(answer.userId || null, shown, stored) ? "closeForOther" : "open";
}

/**
 * Returns true if the page shows the data of the user who is signed in now. `userId` is this user's id, or null if the
 * server didn't name the user.
 */
function isSameUser(userId: string | null, shown: ShownSession, stored: StoredSession): boolean {
  // After a new sign-in, a user whom the server doesn't name may be somebody else.
  if (stored.isNew) return userId !== null && userId === shown.userId;
  const known = shown.userId ?? stored.owner;
  return userId === null || known === null || userId === known;
}

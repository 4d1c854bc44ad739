/**
 * Why the accounts of this computer go on here and are missing everywhere else, as the status of the bridge's key tells it;
 * and whether the user may ask for another key. Each one can cost another computer of his its own.
 */
const KEPT_OUT: Readonly<Record<string, { mayRenew: boolean }>> = {
  /** The server has let this key in before. */
  key_refused: { mayRenew: true },
  key_never_accepted: { mayRenew: false },
  /** It came in the place of another one, and didn't help. */
  key_blocked: { mayRenew: false },
  /** Keys may have been made whose answers got lost. */
  key_unanswered: { mayRenew: true },
};

export const KEPT_OUT_REASONS = Object.keys(KEPT_OUT);

export const isKeptOut = (reason: string | null | undefined): reason is string => !!reason && reason in KEPT_OUT;

export const mayRenewKey = (reason: string | null | undefined): boolean =>
  isKeptOut(reason) && KEPT_OUT[reason]?.mayRenew === true;

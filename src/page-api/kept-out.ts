/**
 * The reasons why the bridge can't sign in to the server with its key. The MetaTrader accounts of this computer still
 * work here, but other computers can't see them. If `mayRenew` is true, the user may request a new key. A new key can
 * make the key of another computer invalid.
 */
const KEPT_OUT: Readonly<Record<string, { mayRenew: boolean }>> = {
  /** The server accepted the key earlier, but refuses it now. */
  key_refused: { mayRenew: true },
  key_never_accepted: { mayRenew: false },
  /** The key replaced a refused key, but the server refuses the new key, too. */
  key_blocked: { mayRenew: false },
  /** The server may have made keys, but its answers got lost. */
  key_unanswered: { mayRenew: true },
};

export const KEPT_OUT_REASONS = Object.keys(KEPT_OUT);

export const isKeptOut = (reason: string | null | undefined): reason is string => !!reason && reason in KEPT_OUT;

export const mayRenewKey = (reason: string | null | undefined): boolean =>
  isKeptOut(reason) && KEPT_OUT[reason]?.mayRenew === true;

/**
 * An exchange's account has one id on all of the user's computers. A MetaTrader account is numbered by each computer's own
 * bridge: what names it means another account on the next one.
 */
export const isSameEverywhere = (accountId: string): boolean => accountId.startsWith("crypto-");

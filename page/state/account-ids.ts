/**
 * Returns true if the account has the same id on all of the user's computers. This is the case for exchanges. The id of
 * a MetaTrader account comes from the computer's own bridge program, so on another computer, the same id can mean
 * another account.
 */
export const isSameEverywhere = (accountId: string): boolean => accountId.startsWith("crypto-");

import type { PriceLine } from "../../chart/price-line";
import { useAccountName, useShortAccountName } from "../../state/accounts/account-name";
import { useActiveBroker, useConnections } from "../../state/accounts/broker-store";

export type LineOwner = Pick<PriceLine, "account" | "accountTag">;

/** Returns a function that names the account of a line. With only one account, the function returns an empty object. */
export function useLineOwner(): (connectionId: string) => LineOwner {
  const accounts = useConnections();
  const traded = useActiveBroker();
  const nameOf = useAccountName();
  const shortNameOf = useShortAccountName();
  return (connectionId) => {
    const account = accounts.length > 1 && accounts.find(({ id }) => id === connectionId);
    if (!account) return {};
    const isOther = traded !== null && traded.id !== connectionId;
    return { account: nameOf(account), ...(isOther && { accountTag: shortNameOf(account) }) };
  };
}

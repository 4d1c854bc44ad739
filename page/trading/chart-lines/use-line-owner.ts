import type { ChartOverlayProps } from "../../chart/contract";
import type { PriceLine } from "../../chart/price-line";
import { useAccountName, useShortAccountName } from "../../state/accounts/account-name";
import { useActiveBroker, useConnections } from "../../state/accounts/broker-store";

export type LineOwner = Pick<PriceLine, "account" | "accountTag">;

/**
 * Returns a function that names the account of a line. With only one account, the function returns an empty object. A
 * pill without a name belongs to the account that the chart names, and that the user currently trades on.
 */
export function useLineOwner({
  brokerBinding,
}: Pick<ChartOverlayProps, "brokerBinding">): (connectionId: string) => LineOwner {
  const accounts = useConnections();
  const traded = useActiveBroker();
  const nameOf = useAccountName();
  const shortNameOf = useShortAccountName();
  return (connectionId) => {
    const account = accounts.length > 1 && accounts.find(({ id }) => id === connectionId);
    if (!account) return {};
    const isOther = [traded?.id, brokerBinding?.connectionId].some((id) => id !== undefined && id !== connectionId);
    return { account: nameOf(account), ...(isOther && { accountTag: shortNameOf(account) }) };
  };
}

import { useAccountName } from "../state/accounts/account-name";
import { useConnections } from "../state/accounts/broker-store";
import type { Connection } from "../state/types";
import { useT } from "../texts";

/** An account in one of these states stays disconnected until the user does something in MetaTrader. */
const CLOSED = ["terminal_not_running", "login_required"];

export const isClosedMetaTrader = ({ state }: Pick<Connection, "state">): boolean => CLOSED.includes(state);

/** Returns a text that asks the user to start MetaTrader, with the names of the accounts. Null if none waits for it. */
export function useClosedMetaTraders(): string | null {
  const t = useT();
  const nameOf = useAccountName();
  const closed = useConnections().filter(isClosedMetaTrader);
  return closed.length > 0 ? t("status.startMetaTrader", { account: closed.map(nameOf).join(", ") }) : null;
}

import { useEffect } from "react";
import { BrokerStore } from "../state/accounts/broker-store";
import {
  keepBrokerChoice,
  startBrokerContext,
  useResetBrokerOnUserChange,
} from "../state/broker-context/broker-context";
import { AuthStore } from "../state/server/auth-store";

/** Draws nothing: while it is mounted, the accounts, the active broker and his symbols are kept current. */
export function BrokerContextController(): null {
  const authenticated = AuthStore((state) => state.authenticated);
  const userId = AuthStore((state) => state.userId);
  const reset = BrokerStore((state) => state.resetBrokerAuswahl);
  // The order counts: at a change of user the writer stops before the reset, and the next choice is read after it.
  useEffect(() => {
    if (authenticated && userId) return keepBrokerChoice(userId);
  }, [authenticated, userId]);
  useResetBrokerOnUserChange(authenticated, userId, reset);
  useEffect(startBrokerContext, []);
  return null;
}

import { useEffect } from "react";
import { BrokerStore } from "../state/accounts/broker-store";
import {
  keepBrokerChoice,
  startBrokerContext,
  useResetBrokerOnUserChange,
} from "../state/broker-context/broker-context";
import { AuthStore } from "../state/server/auth-store";

/** Renders nothing. While mounted, it keeps the accounts, the active broker and the broker's symbols up to date. */
export function BrokerContextController(): null {
  const authenticated = AuthStore((state) => state.authenticated);
  const userId = AuthStore((state) => state.userId);
  const reset = BrokerStore((state) => state.resetBrokerAuswahl);
  // Keep the order of these two effects. When the user changes, the first one stops storing the old user's choices, and
  // then the second one clears `BrokerStore`. In the other order, the cleared choices would be stored.
  useEffect(() => {
    if (authenticated && userId) return keepBrokerChoice(userId);
  }, [authenticated, userId]);
  useResetBrokerOnUserChange(authenticated, userId, reset);
  useEffect(startBrokerContext, []);
  return null;
}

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
  // Keep the order of these effects. When the user changes, the old user's choices must no longer be stored during the
  // reset, and the new user's choices must be read after the reset.
  useEffect(() => {
    if (authenticated && userId) return keepBrokerChoice(userId);
  }, [authenticated, userId]);
  useResetBrokerOnUserChange(authenticated, userId, reset);
  useEffect(startBrokerContext, []);
  return null;
}

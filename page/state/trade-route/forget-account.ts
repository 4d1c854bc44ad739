import { forgetConnection } from "../accounts/connections";
import { forgetAnswers } from "../trade-choices";
import { TradeSourceStore } from "./trade-source-store";

/**
 * Call when the user has removed an account. Deletes the user's choices of this account. Without this, orders would go
 * to a new account that gets the same id, although the user never chose the new account.
 */
export function forgetAccount(connectionId: string): void {
  forgetConnection(connectionId);
  forgetAnswers((_, __, id) => id === connectionId);
  TradeSourceStore.getState().clearAccount(connectionId);
}

import { forgetConnection } from "../accounts/connections";
import { forgetAnswers } from "../trade-choices";
import { TradeSourceStore } from "./trade-source-store";

/** Call when an account is removed. Otherwise, a new account with the same id would get the old account's orders. */
export function forgetAccount(connectionId: string): void {
  forgetConnection(connectionId);
  forgetAnswers((_, __, id) => id === connectionId);
  TradeSourceStore.getState().clearAccount(connectionId);
}

import { forgetConnection } from "../accounts/connections";
import { forgetAnswers } from "../trade-choices";
import { TradeSourceStore } from "./trade-source-store";

/** To be called when the user has removed an account. Another one may get its id, and must not get its orders. */
export function forgetAccount(connectionId: string): void {
  forgetConnection(connectionId);
  forgetAnswers((_, __, id) => id === connectionId);
  TradeSourceStore.getState().clearAccount(connectionId);
}

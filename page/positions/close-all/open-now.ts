import { type AccountNews, openMtPositions } from "../../state/accounts/account-news";
import { refreshBridgeData, subscribeBridgeData } from "../../state/accounts/bridge-data";
import { silentAccounts } from "../../state/accounts/silent-accounts";
import type { Connection } from "../../state/types";
import { type CloseAllPosition, closable, splitTradeablePositions } from "./close-all-rules";

export interface OpenNow {
  tradeable: readonly CloseAllPosition[];
  blockedRemote: readonly CloseAllPosition[];
  /** The ids of accounts whose positions are unknown. They may have open positions that are missing above. */
  silent: readonly string[];
}

export function openNow(news: Pick<AccountNews, "positions" | "now">, connections: readonly Connection[]): OpenNow {
  return {
    ...splitTradeablePositions(closable(openMtPositions(news)), connections),
    silent: [...silentAccounts(news, connections).keys()],
  };
}

/** The longest wait for the server. Positions of accounts on this computer can also be closed without the server. */
export const PATIENCE_MS = 3000;

/** Requests the accounts' data from the server now. Resolves after the next answer, a failure or `PATIENCE_MS`. */
export function nextBridgeAnswer(): Promise<void> {
  return new Promise((resolve) => {
    let isFirst = true;
    const leave = subscribeBridgeData(() => isFirst || done());
    isFirst = false;
    const timer = setTimeout(() => done(), PATIENCE_MS);
    const done = () => {
      clearTimeout(timer);
      leave();
      resolve();
    };
    refreshBridgeData();
  });
}

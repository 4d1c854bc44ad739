import { type AccountNews, openMtPositions } from "../../state/accounts/account-news";
import { refreshBridgeData, subscribeBridgeData } from "../../state/accounts/bridge-data";
import { silentAccounts } from "../../state/accounts/silent-accounts";
import type { Connection } from "../../state/types";
import { type CloseAllPosition, closable, splitTradeablePositions } from "./close-all-rules";

export interface OpenNow {
  tradeable: readonly CloseAllPosition[];
  blockedRemote: readonly CloseAllPosition[];
  /** Ids of accounts that may hold more than is known. */
  silent: readonly string[];
}

export function openNow(news: Pick<AccountNews, "positions" | "now">, connections: readonly Connection[]): OpenNow {
  return {
    ...splitTradeablePositions(closable(openMtPositions(news)), connections),
    silent: [...silentAccounts(news, connections).keys()],
  };
}

/** An account of this computer doesn't wait for a silent server. */
const PATIENCE_MS = 3000;

/** Asks the server anew; resolves once it has answered, or won't soon. */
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

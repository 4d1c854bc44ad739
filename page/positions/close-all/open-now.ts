import { isCurrent } from "../../state/accounts/account-figures";
import { type AccountNews, openMtPositions } from "../../state/accounts/account-news";
import { refreshBridgeData, subscribeBridgeData } from "../../state/accounts/bridge-data";
import type { Connection } from "../../state/types";
import { type CloseAllPosition, closable, splitTradeablePositions } from "./close-all-rules";

export interface OpenNow {
  tradeable: readonly CloseAllPosition[];
  blockedRemote: readonly CloseAllPosition[];
  /** Ids of the accounts that haven't been heard of lately, or never: they may hold more than is known. */
  silent: readonly string[];
}

export function openNow(news: Pick<AccountNews, "positions" | "now">, connections: readonly Connection[]): OpenNow {
  const silent = connections.filter(
    ({ id, platform, enabled }) =>
      platform !== "crypto" && enabled && !isCurrent(news.positions.get(id)?.toldAt, news.now),
  );
  return {
    ...splitTradeablePositions(closable(openMtPositions(news)), connections),
    silent: silent.map(({ id }) => id),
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

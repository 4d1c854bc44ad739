import { shallow } from "zustand/shallow";
import type { BridgeAccountEvent } from "../../../src/page-api/types";
import { accountProfit } from "../../state/accounts/account-summaries";
import { finiteOrNull } from "../../state/numbers";
import { type AccountFigures, type BridgeDataConnection, idOfBridgeData } from "../../state/server/bridge-routes";

/** The money of one MetaTrader account. */
export interface ConnectionAccountSummary {
  connectionId: string;
  label: string;
  balance: number | null;
  equity: number | null;
  margin: number | null;
  freeMargin: number | null;
  profit: number | null;
  currency: string | null;
}

/** By connection id. Replaced at every change, never changed: a published list stays as it was. */
export type AccountSummaries = ReadonlyMap<string, ConnectionAccountSummary>;

/** What the bridge pushed wins over the slower poll for this long. */
export const ACCOUNT_PUSH_PRIORITY_MS = 6000;
/** An account that no source has named for this long is gone. */
export const ACCOUNT_UNSEEN_DROP_MS = 30_000;

/** `pushTimes` and `seenTimes` hold ms by connection id and are kept up to date here. `clean`: the poll succeeded. */
export function mergeAccountSummaries(
  previous: AccountSummaries,
  polled: readonly BridgeDataConnection[],
  pushTimes: Map<string, number>,
  seenTimes: Map<string, number>,
  now: number,
  clean: boolean,
): AccountSummaries {
  const next = new Map(previous);
  const present = new Set<string>();
  for (const entry of polled) {
    const id = entry && idOfBridgeData(entry);
    if (!id) continue;
    present.add(id);
    if (clean) seenTimes.set(id, now);
    const last = next.get(id);
    const polledSummary = summaryOf(id, entry.broker || entry.accountLabel || id, entry.account ?? {}, last);
    if (last && now - (pushTimes.get(id) ?? 0) < ACCOUNT_PUSH_PRIORITY_MS)
      next.set(id, { ...last, label: polledSummary.label, currency: polledSummary.currency });
    else if (hasAnyAccountFigure(polledSummary)) next.set(id, polledSummary);
  }
  if (!clean) return next;
  for (const id of previous.keys()) {
    const lastSign = Math.max(pushTimes.get(id) ?? 0, seenTimes.get(id) ?? 0);
    if (present.has(id) || now - lastSign <= ACCOUNT_UNSEEN_DROP_MS) continue;
    next.delete(id);
    pushTimes.delete(id);
    seenTimes.delete(id);
  }
  return next;
}

/** Null when the push says nothing about money. */
export function summaryOfPush(
  event: BridgeAccountEvent,
  last: ConnectionAccountSummary | undefined,
): ConnectionAccountSummary | null {
  const summary = summaryOf(event.connection_id, last?.label ?? event.connection_id, event, last);
  return hasAnyAccountFigure(summary) ? summary : null;
}

export const hasAnyAccountFigure = (summary: ConnectionAccountSummary): boolean =>
  FIGURES.some((field) => summary[field] !== null);

/** The order counts, too: views list the accounts in it. */
export function sameAccountSummaries(a: AccountSummaries, b: AccountSummaries): boolean {
  const others = [...b.values()];
  return a.size === b.size && [...a.values()].every((summary, at) => shallow(summary, others[at]));
}

const FIGURES = ["balance", "equity", "margin", "freeMargin", "profit"] as const;

function summaryOf(
  connectionId: string,
  label: string,
  account: AccountFigures,
  last: ConnectionAccountSummary | undefined,
): ConnectionAccountSummary {
  const balance = finiteOrNull(account.balance);
  const equity = finiteOrNull(account.equity);
  return {
    connectionId,
    label,
    balance,
    equity,
    margin: finiteOrNull(account.margin),
    freeMargin: finiteOrNull(account.freeMargin),
    profit: accountProfit(balance, equity, finiteOrNull(account.profit)),
    currency: account.currency || last?.currency || null,
  };
}

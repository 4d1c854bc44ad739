import { shallow } from "zustand/shallow";
import type { BridgeAccountEvent } from "../../../src/page-api/types";
import { finiteOrNull, textOrNull } from "../numbers";
import { type AccountFigures, type BridgeDataConnection, idOfBridgeData } from "../server/bridge-routes";

/** The balance, equity and other amounts of one MetaTrader account. */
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

/** By connection id. Each change creates a new map, so a map that a component holds never changes. */
export type AccountSummaries = ReadonlyMap<string, ConnectionAccountSummary>;

/** For this long after a push from the bridge program, ignore the server's data, because it may be older. */
export const ACCOUNT_PUSH_HOLD_MS = 6000;
/** Data is outdated if no source has confirmed it for this long, which is the time of five polls or twenty pushes. */
const ACCOUNT_CURRENT_MS = 10_000;
/** An account is removed if neither the bridge program nor the server has sent its data for this long. */
export const ACCOUNT_UNSEEN_DROP_MS = 30_000;

/**
 * Returns true if the bridge program has pushed data so recently that the server's answer must be ignored. Both times
 * are `steadyNow` times.
 */
export const isPushHeld = (pushedAt: number | undefined, polledAt: number): boolean =>
  pushedAt !== undefined && polledAt - pushedAt < ACCOUNT_PUSH_HOLD_MS;

export const isCurrent = (receivedAt: number | undefined, now: number): boolean =>
  receivedAt !== undefined && now - receivedAt <= ACCOUNT_CURRENT_MS;

/** Returns false while the server can't reach the account's bridge program. It then repeats the last known data. */
export const isServed = ({ status }: BridgeDataConnection): boolean => !status || status === "connected";

/**
 * Merges the accounts of a poll into the earlier figures, and updates both maps of times. For each connection id,
 * `pushTimes` contains when the bridge program last pushed figures, and `seenTimes` when any source last confirmed
 * them. If `clean` is false, `polled` may lack accounts, so no account is removed or counts as confirmed.
 */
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
    const id = idOfBridgeData(entry);
    if (!id) continue;
    present.add(id);
    const last = next.get(id);
    const label = textOrNull(entry.broker) || textOrNull(entry.accountLabel) || id;
    const currency = entry.account?.currency ?? entry.currency ?? null;
    const summary = summaryOf(id, label, { ...entry.account, currency }, last);
    if (last && isPushHeld(pushTimes.get(id), now))
      next.set(id, unlessSame(last, { ...last, label, currency: summary.currency }));
    else if (hasAccountFigures(summary)) {
      next.set(id, summary);
      if (clean && isServed(entry)) seenTimes.set(id, now);
    }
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

/** Returns the balance, equity and other figures in a push of the bridge program. Null if the push contains none. */
export function summaryOfPush(
  event: BridgeAccountEvent,
  last: ConnectionAccountSummary | undefined,
): ConnectionAccountSummary | null {
  const summary = summaryOf(event.connection_id, last?.label ?? event.connection_id, event, last);
  return hasAccountFigures(summary) ? summary : null;
}

/**
 * Returns true if both contain the same accounts with the same figures, in the same order. The order matters, because
 * components show the accounts in this order.
 */
export function sameAccountSummaries(a: AccountSummaries, b: AccountSummaries): boolean {
  const others = [...b.values()];
  return a.size === b.size && [...a.values()].every((summary, at) => shallow(summary, others[at]));
}

const FIGURES = ["balance", "equity", "margin", "freeMargin", "profit"] as const;

export function hasAccountFigures(account: AccountFigures | null | undefined): boolean {
  return Boolean(account) && FIGURES.some((name) => finiteOrNull(account?.[name]) !== null);
}

/** Returns `profit` if it is known. Otherwise, calculates it from equity and balance, rounded to two decimals. */
export function accountProfit(
  balance: number | null | undefined,
  equity: number | null | undefined,
  profit: number | null | undefined,
): number | null {
  if (profit !== null && profit !== undefined) return profit;
  if (balance === null || balance === undefined || equity === null || equity === undefined) return null;
  return Math.round((equity - balance) * 100) / 100;
}

function summaryOf(
  connectionId: string,
  label: string,
  account: AccountFigures,
  last: ConnectionAccountSummary | undefined,
): ConnectionAccountSummary {
  const balance = finiteOrNull(account.balance);
  const equity = finiteOrNull(account.equity);
  const summary = {
    connectionId,
    label,
    balance,
    equity,
    margin: finiteOrNull(account.margin),
    freeMargin: finiteOrNull(account.freeMargin),
    profit: accountProfit(balance, equity, finiteOrNull(account.profit)),
    currency: textOrNull(account.currency) || last?.currency || null,
  };
  return unlessSame(last, summary);
}

/** Returns the old object if nothing has changed, so that components don't render again. */
const unlessSame = (last: ConnectionAccountSummary | undefined, next: ConnectionAccountSummary) =>
  last && shallow(last, next) ? last : next;

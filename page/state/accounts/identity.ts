import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore, repairEntries } from "../storage/create-store";
import type { MtDeal } from "../types";
import { worldTime } from "../when";

/**
 * Describes the account that uses a connection. The user can sign in to another account in the same MetaTrader program,
 * or link an exchange with another key, and the connection id stays the same. No source sends an account number. So
 * another account is recognised by its currency, its broker and its deals. If the same account is mistaken for another
 * one, its data is only loaded again.
 */
interface Identity {
  /** The number of accounts that used this connection before. */
  former: number;
  /**
   * When the terminal noticed that this account had replaced the former one, in ms. If the bridge program reports the
   * change first, the server reports the same change a moment later, and this time shows that it isn't a second change
   * (see `SERVER_LAG_MS`). 0 if the server reports the change first.
   */
  since: number;
  /**
   * The names of the broker and the currency in the last reports. The bridge program and the server can spell the same
   * name differently, so each report is compared only with earlier reports of the same source.
   */
  marks: Readonly<Record<string, string>>;
  /**
   * The newest known deal, with its time by the broker's clock. Deals never disappear from an account, so a full list
   * of deals without this one belongs to another account.
   */
  deal?: { ticket: string; time: number } | undefined;
}

const UNKNOWN: Identity = { former: 0, since: 0, marks: {} };

/**
 * The last known identity of the account behind each connection. It is stored, so that the terminal notices at its next
 * start if the user has signed in to another account in MetaTrader meanwhile.
 */
const IdentityStore = createPersistedStore<{ accounts: Readonly<Record<string, Identity>> }>(
  {
    key: "terminal.user-mark.accounts",
    merge: (stored) => ({ accounts: repairEntries(stored, "accounts", repaired) }),
  },
  () => ({ accounts: {} }),
);

type Accounts = ReturnType<typeof IdentityStore.getState>;

const identityIn = ({ accounts }: Accounts, connectionId: string): Identity =>
  Object.hasOwn(accounts, connectionId) ? (accounts[connectionId] ?? UNKNOWN) : UNKNOWN;

const keyIn = (state: Accounts, connectionId: string): string => {
  const { former } = identityIn(state, connectionId);
  return former === 0 ? connectionId : `${connectionId}\n${former}`;
};

/**
 * Returns a key for the account itself. Use the key to store data about an account: if another account uses the same
 * connection later, that account has another key.
 */
export const accountKey = (connectionId: string): string => keyIn(IdentityStore.getState(), connectionId);

export const useAccountKey = (connectionId: string | null): string | null =>
  IdentityStore((state) => connectionId && keyIn(state, connectionId));

type Listener = (connectionId: string) => void;

const listeners = new Set<Listener>();

/** Calls `listener` when another account uses a connection, so that data of the former account can be deleted. */
export function onOtherAccount(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Call after the user has removed the account, because the next account with this connection id is a different one. */
export const treatAsOtherAccount = (connectionId: string): void => become(connectionId, {});

/** If the server reports another account this soon after the bridge program, both reports mean the same change. */
const SERVER_LAG_MS = 15_000;

/**
 * Stores the broker and currency that the bridge program ("pushed") or the server ("served") reports. If the broker or
 * the currency has changed, another account uses the connection now, so the listeners of `onOtherAccount` are called.
 */
export function noteMarks(
  connectionId: string | undefined,
  source: "pushed" | "served",
  told: Record<string, unknown>,
): void {
  if (!connectionId) return;
  const { marks, since } = identityIn(IdentityStore.getState(), connectionId);
  const news = Object.entries(told).flatMap(([name, value]): [string, string][] => {
    const key = `${source} ${name}`;
    const mark = typeof value === "string" ? value.trim().toLowerCase() : "";
    return mark === "" || marks[key] === mark ? [] : [[key, mark]];
  });
  if (news.length === 0) return;
  const next = { ...marks, ...Object.fromEntries(news) };
  const isKnownOf = source === "served" && worldTime() - since < SERVER_LAG_MS;
  if (isKnownOf || !news.some(([key]) => Object.hasOwn(marks, key))) change(connectionId, { marks: next });
  else become(connectionId, next, source === "served" ? 0 : worldTime());
}

const DAY_S = 86_400;
/**
 * A list of deals without the last known deal belongs to another account. But this is certain only if the list also
 * contains older deals, because otherwise, it may just not go back far enough. So request the deals from this many days
 * before the last known deal: almost every account has a deal in this time, at least its first deposit.
 */
const EARLIER_DAYS = 90;

export const lastDealOf = (connectionId: string): Identity["deal"] =>
  identityIn(IdentityStore.getState(), connectionId).deal;

/** Returns how many days a list of deals must go back to contain the last known deal. Null if no deal is known. */
export function daysToLastDeal(connectionId: string): number | null {
  const deal = lastDealOf(connectionId);
  // Add a day, because the deal's time is by the broker's clock, which can differ from UTC by hours.
  return deal ? Math.max(0, Math.ceil((worldTime() / 1000 - deal.time) / DAY_S)) + 1 : null;
}

/**
 * Finds out from a new list of deals whether another account uses the connection now. If so, calls the listeners of
 * `onOtherAccount`. Pass as `known` what `lastDealOf` returned when the list was requested, not when the list arrived,
 * because several lists can arrive in any order.
 *
 * If the list doesn't go back far enough to find this out, returns for how many days the caller must request the deals
 * again. Otherwise, returns null. Also returns null if a longer list wouldn't help, because some MetaTrader programs
 * only list the deals of today.
 */
export function noteDeals(
  connectionId: string,
  deals: readonly MtDeal[],
  days: number,
  known: Identity["deal"],
): number | null {
  const { marks } = identityIn(IdentityStore.getState(), connectionId);
  const dated = deals.flatMap(({ ticket, time }) =>
    typeof time === "number" ? [{ ticket: String(ticket), time }] : [],
  );
  const [first, ...others] = dated;
  if (!first) return null;
  const newest = others.reduce((last, deal) => (deal.time > last.time ? deal : last), first);
  if (known && !dated.some(({ ticket }) => ticket === known.ticket)) {
    const telling = (daysToLastDeal(connectionId) ?? 0) + EARLIER_DAYS;
    if (dated.some(({ time }) => time < known.time)) become(connectionId, marks);
    else if (days < telling) return telling;
  }
  if (newest.ticket !== known?.ticket) change(connectionId, { deal: newest });
  return null;
}

function change(connectionId: string, patch: Partial<Identity>): void {
  IdentityStore.setState((state) => ({
    accounts: { ...state.accounts, [connectionId]: { ...identityIn(state, connectionId), ...patch } },
  }));
}

function become(connectionId: string, marks: Identity["marks"], since = worldTime()): void {
  const { former } = identityIn(IdentityStore.getState(), connectionId);
  change(connectionId, { former: former + 1, since, marks, deal: undefined });
  for (const listener of [...listeners]) listener(connectionId);
}

function repaired(entry: unknown): Identity | undefined {
  if (!isRecord(entry) || typeof entry.former !== "number" || !isRecord(entry.marks)) return undefined;
  return entry as unknown as Identity;
}

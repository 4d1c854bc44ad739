import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore, repairEntries } from "../storage/create-store";
import type { MtDeal } from "../types";
import { worldTime } from "../when";

/**
 * Who is behind a connection. The user may sign in to another account in a MetaTrader program that stays connected, or link
 * an exchange with another key. Nobody tells a number of the account: one is known by its currency, its broker and its
 * deals. Where that is a false alarm, what was read is read again.
 */
interface Identity {
  /** How many accounts had the connection before. */
  former: number;
  /** When this one took the place of the last, in ms; 0 where the server was the first to tell. */
  since: number;
  /** Each compared with itself: bridge and server may write the same in two ways. */
  marks: Readonly<Record<string, string>>;
  /** The last one known, by its broker's clock. None ever vanishes from an account. */
  deal?: { ticket: string; time: number } | undefined;
}

const UNKNOWN: Identity = { former: 0, since: 0, marks: {} };

/** Kept, since it may also change while the terminal is closed. */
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

/** The account itself, for whatever is remembered of one: another account on the same connection has another key. */
export const accountKey = (connectionId: string): string => keyIn(IdentityStore.getState(), connectionId);

export const useAccountKey = (connectionId: string | null): string | null =>
  IdentityStore((state) => connectionId && keyIn(state, connectionId));

type Listener = (connectionId: string) => void;

const listeners = new Set<Listener>();

/** Calls back when a connection has become another account's. What the former one had told holds no more. */
export function onOtherAccount(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** For what the user himself did: he has removed the account, or linked another one. */
export const takeForAnother = (connectionId: string): void => become(connectionId, {});

/** The server hears of a change later than the bridge. */
const SERVER_LAG_MS = 15_000;

/** What the bridge (`pushed`) or the server says of the account. */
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
/** By then almost every account has an earlier deal, be it the money that was paid in. */
const EARLIER_DAYS = 90;

export const lastDealOf = (connectionId: string): Identity["deal"] =>
  identityIn(IdentityStore.getState(), connectionId).deal;

/** So far back the last known deal lies; null while none is known. */
export function daysToLastDeal(connectionId: string): number | null {
  const deal = lastDealOf(connectionId);
  // Brokers stamp by clocks of their own.
  return deal ? Math.max(0, Math.ceil((worldTime() / 1000 - deal.time) / DAY_S)) + 1 : null;
}

/**
 * The deals of the last `days`, or the newest of them. A list that has earlier ones than the last `known` and lacks that one
 * is another account's. What became known after the list was asked for doesn't count: lists come in any order.
 * Answers how many days would tell; null when these did, or none can: some programs list no more than today's.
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

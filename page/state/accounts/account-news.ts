import { useEffect, useSyncExternalStore } from "react";
import type { BridgeAccountEvent, BridgePositionsEvent } from "../../../src/page-api/types";
import { onBeat } from "../beat";
import { type BridgeData, type BridgeDataConnection, connectionsOf, idOfBridgeData } from "../server/bridge-routes";
import { createStore } from "../storage/create-store";
import { steadyNow, steadyTimeOf } from "../when";
import {
  type AccountSummaries,
  type ConnectionAccountSummary,
  isCurrent,
  mergeAccountSummaries,
  sameAccountSummaries,
  summaryOfPush,
} from "./account-figures";
import { BRIDGE_POLL_MS, subscribeBridgeAnswers } from "./bridge-data";
import { addAccountListener, addPositionsListener } from "./bridge-pushes";
import { loadHistoryDeals } from "./closed-deals";
import { daysToLastDeal, noteMarks, onOtherAccount } from "./identity";
import type { MtPosition } from "./mt-position";
import { type PositionsByAccount, withChangedPosition, withPolledPositions, withPushedPositions } from "./mt-positions";
import { forgetShownPrices, noteShownPrices } from "./symbols/shown-decimals";

/**
 * What bridge and server tell of the MetaTrader accounts: their money and their open positions, gathered once for the
 * whole page. Every view reads it here, so that no two of them disagree. All times are of `steadyNow`.
 */
export interface AccountNews {
  /** Moves on also while nobody tells anything, so that old news are known to be old. */
  now: number;
  summaries: AccountSummaries;
  /** By connection id: when the bridge pushed the figures, and when anybody last confirmed them. */
  figuresPushedAt: ReadonlyMap<string, number>;
  figuresToldAt: ReadonlyMap<string, number>;
  positions: PositionsByAccount;
  /** The server's last good answer. */
  answeredAt: number | undefined;
  isServerConnected: boolean;
}

const NOTHING: AccountNews = {
  now: 0,
  summaries: new Map(),
  figuresPushedAt: new Map(),
  figuresToldAt: new Map(),
  positions: new Map(),
  answeredAt: undefined,
  isServerConnected: false,
};

const AccountNewsStore = createStore<AccountNews>(() => NOTHING);
const { getState: news, setState: tell } = AccountNewsStore;

/** Calls back at once and after all news. The sources are listened to while anybody follows. */
export function followAccounts(listener: (news: AccountNews) => void): () => void {
  const leave = listen();
  const end = AccountNewsStore.subscribe(listener);
  listener(news());
  return () => {
    end();
    leave();
  };
}

/**
 * Has every follower judge by this moment how old the news are. For a press: after a sleep of the computer no timer may
 * have run yet.
 */
export const lookAtClock = (): void => tell({ now: steadyNow() });

/** What is known at this moment; nothing while nobody follows. */
export const accountNewsNow = (): AccountNews => news();

/** Renders when `select` answers something else. */
export function useAccountNews<T>(select: (news: AccountNews) => T): T {
  useEffect(listen, []);
  return useSyncExternalStore(subscribeOnBeat, () => select(news()));
}

const subscribeOnBeat = onBeat(AccountNewsStore.subscribe);

/** The account's figures, unless they are too old to trade by. */
export const currentFigures = (
  { summaries, figuresToldAt, now }: AccountNews,
  connectionId: string,
): ConnectionAccountSummary | null =>
  isCurrent(figuresToldAt.get(connectionId), now) ? (summaries.get(connectionId) ?? null) : null;

export const openMtPositions = ({ positions }: Pick<AccountNews, "positions">): MtPosition[] =>
  [...positions.values()].flatMap(({ rows }) => rows);

export const hasHeardOfPositions = ({ positions, answeredAt }: AccountNews): boolean =>
  answeredAt !== undefined || positions.size > 0;

/** Whether the server sees a bridge, or the one of this computer speaks. */
export const isAnyAccountConnected = ({ positions, answeredAt, isServerConnected, now }: AccountNews): boolean =>
  (isServerConnected && isCurrent(answeredAt, now)) ||
  [...positions.values()].some(({ pushedAt }) => isCurrent(pushedAt, now));

/** Shows at once what a command of the user's own did to a position; null for closed. */
export function changeMtPosition(connectionId: string, ticket: string, change: Partial<MtPosition> | null): void {
  tell({ positions: withChangedPosition(news().positions, connectionId, ticket, change, steadyNow()) });
}

/** What a trade has shown that was closed before the terminal was started. */
export function noteMoveValue(connectionId: string, symbol: string, value: number): void {
  const { positions } = news();
  const account = positions.get(connectionId);
  if (!account) return;
  const moveValues = new Map(account.moveValues).set(symbol, value);
  tell({ positions: new Map(positions).set(connectionId, { ...account, moveValues }) });
}

// Until the account lists its positions, nobody knows them.
onOtherAccount((connectionId) =>
  tell({ positions: new Map([...news().positions].filter(([id]) => id !== connectionId)) }),
);

let followers = 0;
let stop = () => {};

function listen(): () => void {
  if (followers++ === 0) stop = start();
  return () => {
    if (--followers === 0) stop();
  };
}

function start(): () => void {
  const ends = [
    subscribeBridgeAnswers((data, { updatedAt }) => takeAnswer(data, steadyTimeOf(updatedAt))),
    addAccountListener(takeFigures),
    addPositionsListener(takePositions),
  ];
  const clock = setInterval(lookAtClock, BRIDGE_POLL_MS);
  return () => {
    clearInterval(clock);
    for (const end of ends) end();
    forgetShownPrices();
    tell(NOTHING);
  };
}

function takeAnswer(data: BridgeData, answeredAt: number): void {
  const polled = connectionsOf(data);
  // Before anything else is told of an account.
  for (const entry of polled) noteMarks(idOfBridgeData(entry), "served", marksOf(entry));
  for (const entry of polled) noteShownPrices(idOfBridgeData(entry), entry.ticks, entry.positions);
  const { summaries, figuresPushedAt, figuresToldAt, positions } = news();
  const pushTimes = new Map(figuresPushedAt);
  const seenTimes = new Map(figuresToldAt);
  const merged = mergeAccountSummaries(summaries, polled, pushTimes, seenTimes, answeredAt, true);
  tell({
    now: steadyNow(),
    summaries: sameAccountSummaries(summaries, merged) ? summaries : merged,
    figuresPushedAt: pushTimes,
    figuresToldAt: seenTimes,
    positions: withPolledPositions(positions, polled, answeredAt),
    answeredAt,
    isServerConnected: Boolean(data.connected),
  });
}

function takeFigures(event: BridgeAccountEvent): void {
  const id = event?.connection_id;
  if (!id) return;
  noteMarks(id, "pushed", { currency: event.currency });
  const { summaries, figuresPushedAt, figuresToldAt } = news();
  const last = summaries.get(id);
  const summary = summaryOfPush(event, last);
  if (!summary) return;
  if (summary.balance !== last?.balance || !figuresPushedAt.has(id)) askWhoItIs(id);
  const now = steadyNow();
  tell({
    now,
    summaries: summary === last ? summaries : new Map(summaries).set(id, summary),
    figuresPushedAt: new Map(figuresPushedAt).set(id, now),
    figuresToldAt: new Map(figuresToldAt).set(id, now),
  });
}

const marksOf = ({ broker, account, currency }: BridgeDataConnection) => ({
  broker,
  currency: account?.currency ?? currency,
});

/** Only deals change a balance, or another account. What they say is noted with every list of them. */
function askWhoItIs(connectionId: string): void {
  const days = daysToLastDeal(connectionId);
  if (days !== null) void loadHistoryDeals(connectionId, days);
}

function takePositions(event: BridgePositionsEvent): void {
  const id = event?.connection_id;
  if (!id) return;
  noteShownPrices(id, null, event.positions);
  const { summaries, figuresPushedAt, figuresToldAt, positions } = news();
  const now = steadyNow();
  tell({
    now,
    positions: withPushedPositions(positions, id, event.positions, now, summaries.get(id)?.currency ?? null),
    // The bridge pushes figures when they change, and positions all the time: until it falls silent, its figures hold.
    ...(figuresPushedAt.has(id) && { figuresToldAt: new Map(figuresToldAt).set(id, now) }),
  });
}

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
 * Everything that the bridge program and the server report about the MetaTrader accounts: their money and their open
 * positions. All components use this data, so that they never contradict each other. All times are `steadyNow` times.
 */
export interface AccountNews {
  /** The current time. Updated every two seconds even without new data, so that outdated data is recognised. */
  now: number;
  summaries: AccountSummaries;
  /** By connection id: when the bridge program last pushed the account's balance, equity and other figures. */
  figuresPushedAt: ReadonlyMap<string, number>;
  /** By connection id: when the bridge program or the server last confirmed the account's figures. */
  figuresToldAt: ReadonlyMap<string, number>;
  positions: PositionsByAccount;
  /** When the server last answered a request for the accounts. Undefined until the first answer. */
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

/** Calls `listener` immediately and after every change. The data is updated only while there are listeners. */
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
 * Updates `now`, by which all components recognise outdated data. A timer calls this every two seconds. Also call it
 * when the user places an order: if the computer has just woken from sleep, the timer may not have run yet.
 */
export const updateNow = (): void => tell({ now: steadyNow() });

/** Returns the current data. It is empty while there are no listeners. */
export const accountNewsNow = (): AccountNews => news();

/** Renders the component again only if the result of `select` changes. */
export function useAccountNews<T>(select: (news: AccountNews) => T): T {
  useEffect(listen, []);
  return useSyncExternalStore(subscribeOnBeat, () => select(news()));
}

const subscribeOnBeat = onBeat(AccountNewsStore.subscribe);

/** Returns the account's figures, or null if they are too old to calculate orders with. */
export const currentFigures = (
  { summaries, figuresToldAt, now }: AccountNews,
  connectionId: string,
): ConnectionAccountSummary | null =>
  isCurrent(figuresToldAt.get(connectionId), now) ? (summaries.get(connectionId) ?? null) : null;

export const openMtPositions = ({ positions }: Pick<AccountNews, "positions">): MtPosition[] =>
  [...positions.values()].flatMap(({ rows }) => rows);

export const hasHeardOfPositions = ({ positions, answeredAt }: AccountNews): boolean =>
  answeredAt !== undefined || positions.size > 0;

/** Returns true if the server reaches a bridge program, or if the local bridge program sends data. */
export const isAnyAccountConnected = ({ positions, answeredAt, isServerConnected, now }: AccountNews): boolean =>
  (isServerConnected && isCurrent(answeredAt, now)) ||
  [...positions.values()].some(({ pushedAt }) => isCurrent(pushedAt, now));

/** Immediately shows the result of the user's own command. If `change` is null, the position was closed. */
export function changeMtPosition(connectionId: string, ticket: string, change: Partial<MtPosition> | null): void {
  tell({ positions: withChangedPosition(news().positions, connectionId, ticket, change, steadyNow()) });
}

/** Stores what one lot of the symbol gains if the price moves by 1.0, calculated from the account's closed trades. */
export function noteMoveValue(connectionId: string, symbol: string, value: number): void {
  const { positions } = news();
  const account = positions.get(connectionId);
  if (!account) return;
  const moveValues = new Map(account.moveValues).set(symbol, value);
  tell({ positions: new Map(positions).set(connectionId, { ...account, moveValues }) });
}

// When a connection changes to another account, delete the former account's positions. The new account's positions are
// unknown until they arrive.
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
  const clock = setInterval(updateNow, BRIDGE_POLL_MS);
  return () => {
    clearInterval(clock);
    for (const end of ends) end();
    forgetShownPrices();
    tell(NOTHING);
  };
}

function takeAnswer(data: BridgeData, answeredAt: number): void {
  const polled = connectionsOf(data);
  // If another account uses the connection now, `noteMarks` deletes the former account's data. So call `noteMarks`
  // before the new data is stored.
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
  if (summary.balance !== last?.balance || !figuresPushedAt.has(id)) checkForOtherAccount(id);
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

/**
 * Loads the latest deals. Call when an account's balance has changed, because the user may have signed in to another
 * account in MetaTrader. `noteDeals` recognises the other account by its deals.
 */
function checkForOtherAccount(connectionId: string): void {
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
    // The bridge program pushes positions all the time, but the account's figures only when they change. So a push of
    // positions also confirms that the last figures are still right.
    ...(figuresPushedAt.has(id) && { figuresToldAt: new Map(figuresToldAt).set(id, now) }),
  });
}

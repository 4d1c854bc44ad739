import { type Poll, startPoll } from "../../poll";
import { createStore } from "../../storage/create-store";
import { inTurn } from "../../turns";
import { BrokerStore } from "../broker-store";
import { connectedById, lostConnections } from "../connection-rules";
import { onOtherAccount } from "../identity";
import { clearCryptoCatalogue, exchangeOfConnection, isCryptoConnectionId } from "./crypto-catalogue";
import { readSymbols, type SymbolListResult } from "./read-symbols";
import { holdSymbolLoad } from "./symbol-list-status";

/** After this many failed attempts, a list is reported as missing. Until then, it counts as still loading. */
export const SYMBOL_LIST_MAX_ATTEMPTS = 5;
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 5 * 60_000;

interface SymbolListsState {
  /** By connection id. Contains only connected accounts. */
  lists: ReadonlyMap<string, SymbolListResult>;
}

/**
 * The symbol lists of all accounts. Each list is kept while its account is connected. If a list couldn't be loaded or
 * is incomplete, it is requested again and again, with growing pauses.
 */
export const SymbolListsStore = createStore<SymbolListsState>(() => ({ lists: new Map() }));

const listOf = (connectionId: string) => SymbolListsStore.getState().lists.get(connectionId);

/** Returns an account's symbol list. Loads the list first if it isn't known yet, or if the last load failed. */
export function loadSymbols(connectionId: string): Promise<SymbolListResult> {
  const known = listOf(connectionId);
  const isComplete = known !== undefined && isCompleteList(known);
  if (!isComplete && !polls.has(connectionId) && isConnected(connectionId)) keepReading(connectionId);
  return known?.error === null ? Promise.resolve(known) : read(connectionId);
}

/** Loads an account's symbol list that no component needs yet. The request waits until urgent ones are answered. */
export function loadSymbolsInTurn(connectionId: string): Promise<unknown> {
  if (isCryptoConnectionId(connectionId)) return loadSymbols(connectionId);
  const answer = turns.get(connectionId) ?? inTurn(() => takeTurn(connectionId));
  turns.set(connectionId, answer);
  return answer;
}

const turns = new Map<string, Promise<unknown>>();

async function takeTurn(connectionId: string): Promise<void> {
  turns.delete(connectionId);
  if (isConnected(connectionId)) await loadSymbols(connectionId);
}

const REFRESH_MS = 60 * 60_000;

/**
 * Reloads the symbol lists of all MetaTrader accounts every hour, because tick values depend on exchange rates. Skips
 * incomplete lists, because they are requested again anyway. Returns a function that stops this.
 */
export function keepSymbolsFresh(): () => void {
  const timer = setInterval(() => {
    for (const [id, list] of SymbolListsStore.getState().lists)
      if (isCompleteList(list) && !isCryptoConnectionId(id)) void read(id);
  }, REFRESH_MS);
  return () => clearInterval(timer);
}

// Load the list again when another account uses the connection. With the former account's tick values, which can be in
// another currency, an order could be a hundred times too large.
onOtherAccount((connectionId) => {
  forget(connectionId);
  void loadSymbols(connectionId).then(holdSymbolLoad());
});

export const isCompleteList = ({ error, truncated }: SymbolListResult): boolean => error === null && !truncated;

export function cancelSymbolLoad(connectionId: string): boolean {
  const cancel = running.get(connectionId)?.cancel;
  cancel?.();
  return cancel !== undefined;
}

/** Call at each sign-in and sign-out. Deletes all symbol lists. Returns how many loads were cancelled. */
export function cancelAllSymbolLoads(): number {
  const count = running.size;
  for (const id of [...running.keys(), ...polls.keys(), ...SymbolListsStore.getState().lists.keys()]) forget(id);
  return count;
}

// Delete the list of a disconnected account, because its symbols and their rules may have changed when it is back.
BrokerStore.subscribe(({ connections }, before) => {
  if (connections === before.connections) return;
  for (const id of lostConnections(connectedById(before.connections), connections)) forget(id);
});

const isIn = (wanted: string) => (connectionId: string) =>
  BrokerStore.getState().connections.some(({ id, state }) => id === connectionId && state === wanted);
const isConnected = isIn("connected");
const isAway = isIn("connecting");

function forget(connectionId: string): void {
  endPoll(connectionId);
  cancelSymbolLoad(connectionId);
  const exchange = exchangeOfConnection(connectionId);
  // If the server has only lost its connection to the exchange, keep the exchange's pairs, so that charts, prices and
  // alerts go on.
  if (exchange !== null && !isAway(connectionId)) clearCryptoCatalogue(exchange);
  const lists = new Map(SymbolListsStore.getState().lists);
  if (lists.delete(connectionId)) SymbolListsStore.setState({ lists });
}

/** Repeated requests for all accounts whose list isn't complete yet. */
const polls = new Map<string, Poll>();

function keepReading(connectionId: string): void {
  const poll = startPoll({
    everyMs: FIRST_PAUSE_MS / 2,
    slowestMs: LONGEST_PAUSE_MS,
    worksOffline: true,
    ask: async () => {
      const list = await read(connectionId);
      if (!isCompleteList(list)) throw list;
    },
    failed: (list, failures) => {
      if (failures !== SYMBOL_LIST_MAX_ATTEMPTS || listOf(connectionId)) return;
      console.warn(`[broker-ctx] Keine Symbole von ${connectionId} nach ${failures} Versuchen — frage weiter.`);
      publish(connectionId, list as SymbolListResult);
    },
  });
  polls.set(connectionId, poll);
}

function endPoll(connectionId: string): void {
  polls.get(connectionId)?.end();
  polls.delete(connectionId);
}

interface Read {
  result: Promise<SymbolListResult>;
  cancel(): void;
}

/** The symbol lists that are being loaded, by connection id. Further callers wait for the same answer. */
const running = new Map<string, Read>();

function read(connectionId: string): Promise<SymbolListResult> {
  const shared = running.get(connectionId);
  if (shared) return shared.result;
  const ending = new AbortController();
  const cancelled = new Promise<SymbolListResult>((resolve) => {
    const outdated: SymbolListResult = { symbols: [], truncated: true, error: "veraltet" };
    ending.signal.addEventListener("abort", () => resolve(outdated));
  });
  const answered = readSymbols(connectionId, ending.signal).then((list) => {
    if (ending.signal.aborted) return cancelled;
    running.delete(connectionId);
    take(connectionId, list);
    return list;
  });
  const result = Promise.race([answered, cancelled]);
  const cancel = () => {
    running.delete(connectionId);
    ending.abort();
  };
  running.set(connectionId, { result, cancel });
  return result;
}

function take(connectionId: string, list: SymbolListResult): void {
  if (list.error !== null || !isConnected(connectionId)) return;
  if (isCompleteList(list)) endPoll(connectionId);
  const known = listOf(connectionId);
  // An incomplete list is requested again and again. Don't publish an unchanged one, as all components would render
  // again.
  if (isCompleteList(list) || !known?.truncated || !haveSameNames(known, list)) publish(connectionId, list);
}

function publish(connectionId: string, list: SymbolListResult): void {
  SymbolListsStore.setState(({ lists }) => ({ lists: new Map(lists).set(connectionId, list) }));
}

function haveSameNames(a: SymbolListResult, b: SymbolListResult): boolean {
  return a.symbols.length === b.symbols.length && a.symbols.every(({ name }, at) => name === b.symbols[at]?.name);
}

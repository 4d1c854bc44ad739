/*
 * The life of a command, whatever account it is for:
 *
 * 1. One at a time runs at a place, and where one may still run, the user is asked first    this file, ask-first.ts
 * 2. It is written down before it leaves: a page that is loaded anew must know of it        stored-commands.ts
 * 3. It leaves with its press, or not at all                                                press.ts
 * 4. It comes to one of five outcomes, told where the user sees it                          outcome.ts, tell-outcome.ts
 * 5. While that is "unclear", it is asked about until it is known, also by the next page
 *
 * Sent and followed up are MetaTrader's by `sendCommand` and those of exchanges by `sendExchangeCommand`. Only a new stop
 * or target of a position keeps its own notes, and is sent again from its dialog: `useTpslOrder`.
 */

import { BrokerStore } from "../../state/accounts/broker-store";
import { createStore } from "../../state/storage/create-store";
import { awakeNow } from "../../state/when";

/**
 * Where one command at a time may be on its way: an order's account and symbol, or an open position, named by its ticket
 * or, where an exchange gives none, by symbol and side.
 */
export interface CommandPlace {
  account: string;
  symbol?: string;
  side?: string;
  ticket?: string;
}

export type CommandAction = "order" | "close" | "part" | "modify";

export interface RunningCommand {
  action: CommandAction;
  side?: string | undefined;
}

interface OpenQuestion {
  places: readonly string[];
  /** What must be said before another command goes there. */
  warning: string;
}

interface CommandRegister {
  /** By place, in the order in which they began. */
  running: ReadonlyMap<string, readonly RunningCommand[]>;
  /** By the command's id: what may still run, or ran in part. */
  open: ReadonlyMap<string, OpenQuestion>;
  /** By place and side: when an order was last pressed for. */
  pressed: ReadonlyMap<string, number>;
}

const NOTHING: CommandRegister = { running: new Map(), open: new Map(), pressed: new Map() };

/**
 * The commands of the whole page, whoever sent them. It outlives every view: another panel, or the same one after its
 * tab was left, must not send a second command into the first.
 */
export const CommandsStore = createStore<CommandRegister>(() => NOTHING);

export const runningAt = ({ running }: Pick<CommandRegister, "running">, place: CommandPlace) =>
  running.get(keyOf(place))?.at(-1);

/** Getting out waits for no stop that is on its way: whichever comes first, the other does no harm. */
export const isInTheWay = (running: RunningCommand | undefined, action: CommandAction): boolean =>
  running !== undefined && !(running.action === "modify" && (action === "close" || action === "part"));

/** Runs the action, with all that it looks up before it sends, unless one is in its way; answers whether it did. */
export async function whileFree(
  place: CommandPlace,
  command: RunningCommand,
  action: () => Promise<unknown>,
): Promise<boolean> {
  const key = keyOf(place);
  if (isInTheWay(runningAt(CommandsStore.getState(), place), command.action)) return false;
  const own = { ...command };
  CommandsStore.setState(({ running }) => ({ running: new Map(running).set(key, [...(running.get(key) ?? []), own]) }));
  BrokerStore.getState().holdActiveBroker();
  try {
    await action();
    return true;
  } finally {
    CommandsStore.setState(({ running }) => {
      const others = running.get(key)?.filter((each) => each !== own) ?? [];
      return { running: others.length > 0 ? new Map(running).set(key, others) : without(running, key) };
    });
  }
}

/** From now on the next command at these places asks first. */
export function leaveOpen(id: string, places: readonly CommandPlace[], warning: string): void {
  CommandsStore.setState(({ open }) => ({ open: new Map(open).set(id, { places: places.map(keyOf), warning }) }));
}

/** It is known what became of the command. */
export const closeQuestion = (id: string): void =>
  CommandsStore.setState(({ open }) => (open.has(id) ? { open: without(open, id) } : {}));

/** What to say before another command goes to this place; null when nothing stands against it. */
export function warningAt(place: CommandPlace): string | null {
  const warnings = questionsAt(place).map(([, { warning }]) => warning);
  return warnings.length > 0 ? warnings.join(" ") : null;
}

/**
 * The user has read the warnings that stand there now, and wants another command all the same. Answers what takes them
 * away, for when that command has gone out: until then they hold.
 */
export function answerQuestions(place: CommandPlace): () => void {
  const read = questionsAt(place);
  return () => {
    for (const [id] of read) closeQuestion(id);
  };
}

/** A held shortcut repeats, at first after up to a second. */
const ONE_PRESS_MS = 1200;

/** Button and shortcut at the same moment are one order, and so is a key that is held down. */
export const isSamePress = (place: CommandPlace): boolean =>
  awakeNow() - (CommandsStore.getState().pressed.get(keyOf(place)) ?? Number.NEGATIVE_INFINITY) < ONE_PRESS_MS;

export const notePress = (place: CommandPlace): void =>
  CommandsStore.setState(({ pressed }) => ({ pressed: new Map(pressed).set(keyOf(place), awakeNow()) }));

/** Nothing came of it: it may be tried again at once. */
export const forgetPress = (place: CommandPlace): void =>
  CommandsStore.setState(({ pressed }) => ({ pressed: without(pressed, keyOf(place)) }));

const questionsAt = (place: CommandPlace) =>
  [...CommandsStore.getState().open].filter((entry) => entry[1].places.includes(keyOf(place)));

const keyOf = ({ account, symbol = "", side = "", ticket = "" }: CommandPlace) =>
  JSON.stringify([account, symbol, side, ticket]);

function without<V>(map: ReadonlyMap<string, V>, key: string): ReadonlyMap<string, V> {
  const left = new Map(map);
  left.delete(key);
  return left;
}

/*
 * Every command follows these steps, on any account:
 *
 * 1. `running-commands.ts`: A running command blocks other commands for the same symbol or position.
 * 2. `ask-first.ts`: If an earlier command may still be running, the user is asked before the next one is sent.
 * 3. `stored-commands.ts`: The command is stored before it is sent, so that a reloaded page still knows the command.
 * 4. `press.ts`: The command is sent within seconds after the press, or not at all.
 * 5. `outcome.ts`, `tell-outcome.ts`: The command has one of five outcomes, and the user sees which one.
 * 6. If the outcome is unclear, the terminal checks the command until the outcome is known, even after a reload.
 *
 * `sendCommand` does this for MetaTrader accounts, and `sendExchangeCommand` for exchanges. A new stop or target for an
 * exchange position is different: `useTpslOrder` sends it, and the terminal doesn't check an unclear outcome. Instead,
 * the user can send the same stop or target again from the dialog.
 */

import { BrokerStore } from "../../state/accounts/broker-store";
import { createStore } from "../../state/storage/create-store";
import { awakeNow } from "../../state/when";

/**
 * What a command applies to. A running command blocks other commands for the same place, see `isInTheWay`.
 *
 * These fields are set:
 *
 * - for a new order: `account` and `symbol`
 * - for a position at an exchange: `account`, `symbol` and `side`
 * - for any other position, and for an open order: `account` and `ticket`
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
  /** The warning to show before another command for the same symbol or position is sent. */
  warning: string;
}

interface CommandRegister {
  /** The running commands, by the key of their `CommandPlace`. The oldest command comes first. */
  running: ReadonlyMap<string, readonly RunningCommand[]>;
  /** The commands that may still be running or were only partly carried out, by command id. */
  open: ReadonlyMap<string, OpenQuestion>;
  /**
   * When the user last pressed each order button or its keyboard shortcut. The map has the same kind of keys as
   * `running`.
   */
  pressed: ReadonlyMap<string, number>;
}

const NOTHING: CommandRegister = { running: new Map(), open: new Map(), pressed: new Map() };

/**
 * Contains the running commands, and the warnings about earlier commands. All panels share this store, so that a
 * running command also blocks the commands of other panels.
 */
export const CommandsStore = createStore<CommandRegister>(() => NOTHING);

export const runningAt = ({ running }: Pick<CommandRegister, "running">, place: CommandPlace) =>
  running.get(keyOf(place))?.at(-1);

/** Returns true if `running` blocks `action`. A position may be closed while its stop or target is being changed. */
export const isInTheWay = (running: RunningCommand | undefined, action: CommandAction): boolean =>
  running !== undefined && !(running.action === "modify" && (action === "close" || action === "part"));

/**
 * Runs `action`. Until `action` ends, commands for the same symbol or position are blocked (see `isInTheWay`). Returns
 * false, without running `action`, if an earlier command blocks it.
 */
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

/** Stores a warning to show before the next command for these symbols or positions, until `closeQuestion` is called. */
export function leaveOpen(id: string, places: readonly CommandPlace[], warning: string): void {
  CommandsStore.setState(({ open }) => ({ open: new Map(open).set(id, { places: places.map(keyOf), warning }) }));
}

/** Removes the warning that `leaveOpen` stored for a command. Call when the command's outcome is known. */
export const closeQuestion = (id: string): void =>
  CommandsStore.setState(({ open }) => (open.has(id) ? { open: without(open, id) } : {}));

/** Returns the warning to show before another command for this symbol or position, or null if there is none. */
export function warningAt(place: CommandPlace): string | null {
  const warnings = questionsAt(place).map(([, { warning }]) => warning);
  return warnings.length > 0 ? warnings.join(" ") : null;
}

/**
 * Call when the user has read the warnings about earlier commands for the symbol or position in `place`, and still
 * wants to send a new command. Returns a function that removes these warnings. Call the returned function once the new
 * command was sent, but not if the command was rejected.
 */
export function answerQuestions(place: CommandPlace): () => void {
  const read = questionsAt(place);
  return () => {
    for (const [id] of read) closeQuestion(id);
  };
}

/** Presses within this time count as one. A key that is held down may need a second until it repeats. */
const ONE_PRESS_MS = 1200;

/** Returns true if this order's button or shortcut was pressed a moment ago. Both presses count as one order. */
export const isSamePress = (place: CommandPlace): boolean =>
  awakeNow() - (CommandsStore.getState().pressed.get(keyOf(place)) ?? Number.NEGATIVE_INFINITY) < ONE_PRESS_MS;

export const notePress = (place: CommandPlace): void =>
  CommandsStore.setState(({ pressed }) => ({ pressed: new Map(pressed).set(keyOf(place), awakeNow()) }));

/** Call when the press led to no order, so that the user can press again at once. */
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

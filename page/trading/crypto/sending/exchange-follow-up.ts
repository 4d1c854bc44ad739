import { isRecord } from "../../../../src/page-api/is-record";
import { startLimit } from "../../../../src/page-api/limit";
import { accountKey } from "../../../state/accounts/identity";
import { keepAsking } from "../../../state/poll";
import type { CryptoPlanOrder } from "../../../state/server/crypto-types";
import { storedCommands } from "../../commands/stored-commands";
import { plansOf } from "../pair/pair-facts";
import { readCryptoPositions } from "../positions/positions-feed";
import { accountOf, type CancelCommand, type ExchangeCommand, runExchangeCommand } from "./exchange-commands";
import { type Before, heldBeside, isNewStop, type LearnedOfExchange, type NewStop, traceOf } from "./order-traces";

/** `newStop` stands also on the cancel of the stop that another one takes the place of. */
export interface OpenExchangeCommand extends Before {
  command: ExchangeCommand;
  /** Whose it is, by `accountKey`: an account that was linked since knows nothing of it. */
  of?: string | undefined;
  /** From where it was sent. */
  panelId: string;
  /** When it was sent, a `worldTime`. */
  at: number;
  /** What it takes the place of: that goes as soon as the exchange has this one. */
  replaces?: CancelCommand | undefined;
}

// Stands before the store, which reads what was stored as soon as it is made.
const KINDS: readonly unknown[] = [
  "order",
  "plan",
  "cancel",
  "cancelPlan",
  "leverage",
  "movePlan",
  "deletePlan",
] satisfies ExchangeCommand["kind"][];

const stored = storedCommands<OpenExchangeCommand>("terminal.user-mark.open-exchange-commands", repaired);

/** By the key under which they were sent. */
export const openExchangeCommands = {
  ...stored,
  note: (key: string, open: OpenExchangeCommand): void =>
    stored.note(key, { ...open, of: accountKey(accountOf(open.command.request.exchange)) }),
};

/**
 * What the exchange hasn't heard of a minute after the request's end never reached it. A page that was loaded anew may have
 * left that on the line for some seconds more.
 */
const SETTLED_MS = 75_000;

/** Asks until it is known what became of the command. Only an old stop's cancel is sent again. Answers how to give up. */
export function followExchangeCommand(key: string, tell: (learned: LearnedOfExchange) => void): () => void {
  let isSettled = false;
  let endWait = () => {};
  const waitAnew = () => {
    endWait();
    isSettled = false;
    endWait = startLimit(SETTLED_MS, () => {
      isSettled = true;
    });
  };
  waitAnew();
  const look = async (): Promise<LearnedOfExchange | null> => {
    const open = openExchangeCommands.get(key);
    const isOthers = open?.of !== undefined && open.of !== accountKey(accountOf(open.command.request.exchange));
    if (!open || isOthers) return null;
    const { command, newStop } = open;
    const trace = await traceOf(command, key, open);
    if (typeof trace === "object") return trace;
    if (newStop && command.kind === "cancelPlan" && (await mayGo(command, newStop))) {
      await runExchangeCommand(command, key);
      waitAnew();
    } else if (trace === "none" && isSettled) return { what: "didNotRun" };
    throw new Error("not known yet");
  };
  const endAsking = keepAsking(look, (learned) => {
    endWait();
    if (learned) tell(learned);
  });
  return () => {
    endWait();
    endAsking();
  };
}

/** Whether the command takes away a stop that another one has taken the place of: it is wanted until that is done. */
export const isOldStop = ({ command, newStop }: Pick<OpenExchangeCommand, "command" | "newStop">): boolean =>
  command.kind === "cancelPlan" && newStop !== undefined;

/**
 * Without the new stop the old one is the only one, and one that was changed since, on whatever device, is wanted. So is the
 * old one beside the new one when the position was enlarged: one alone would leave a part of it unprotected.
 */
async function mayGo({ request }: CancelCommand, newStop: NewStop): Promise<boolean> {
  const { request: stop, held } = newStop;
  const { exchange, symbol } = stop;
  if (held !== undefined) {
    const now = heldBeside(stop, await readCryptoPositions(exchange));
    if (now === undefined || now > held) return false;
  }
  const plans = await plansOf(exchange, symbol);
  const triggerIn = (list: readonly CryptoPlanOrder[]) =>
    Number(list.find(({ orderId }) => String(orderId) === request.orderId)?.triggerPrice);
  return triggerIn(plans) === triggerIn(newStop.before) && plans.some((plan) => isNewStop(plan, newStop));
}

/** A stop that has taken a place is moved itself: what waits to go for it goes for the next one. */
export function passOnOldStops(moved: CryptoPlanOrder, next: NewStop): void {
  for (const [key, { newStop }] of Object.entries(openExchangeCommands.store.getState().commands))
    if (newStop?.request.exchange === next.request.exchange && isNewStop(moved, newStop))
      openExchangeCommands.change(key, { newStop: next });
}

function repaired(entry: unknown): OpenExchangeCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.command) || !isRecord(entry.command.request)) return undefined;
  const { symbol, exchange } = entry.command.request;
  const areTexts = [symbol, exchange, entry.panelId].every((text) => typeof text === "string");
  const { newStop } = entry;
  if (newStop !== undefined && !(isRecord(newStop) && isRecord(newStop.request) && Array.isArray(newStop.before)))
    return undefined;
  return areTexts && typeof entry.at === "number" && KINDS.includes(entry.command.kind)
    ? (entry as unknown as OpenExchangeCommand)
    : undefined;
}

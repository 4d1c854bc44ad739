import { isRecord } from "../../../../src/page-api/is-record";
import { keepAsking } from "../../../state/poll";
import type { CryptoPlanOrder } from "../../../state/server/crypto-types";
import { steadyNow } from "../../../state/steady-clock";
import { CommandsStore, whileFree } from "../../commands/running-commands";
import { storedCommands } from "../../commands/stored-commands";
import { plansOf } from "../pair/pair-facts";
import {
  actionOf,
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  placeOfCommand,
  runExchangeCommand,
} from "./exchange-commands";
import { isNewStop, type LearnedOfExchange, type NewStop, soonTraced, traceOf } from "./order-traces";

export interface OpenExchangeCommand {
  command: ExchangeCommand;
  /** From where it was sent. */
  panelId: string;
  /** When it was sent, by the computer's clock. */
  at: number;
  /** Nobody wants it alone: it is asked about, and never sent again. */
  isStep?: boolean;
  /** What it takes the place of: that goes as soon as the exchange has this one. */
  replaces?: CancelCommand | undefined;
  /** Of a stop that takes the place of another, and of the cancel of that one. */
  newStop?: NewStop | undefined;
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

/** By the key under which they were sent. */
export const openExchangeCommands = storedCommands<OpenExchangeCommand>("open-exchange-commands", repaired);

/**
 * So long the user still wants what he pressed for: it is sent again under its key, and carried out once at most. Later
 * the price is another one, and the exchange is only asked. A stop waits for its price anyway, and is missed if it isn't
 * there.
 */
const SEND_AGAIN_MS = 20_000;
const SEND_STOP_AGAIN_MS = 600_000;
/** What the exchange hasn't heard of by then never reached it. Time awake: no jump of a clock makes a request older. */
const SETTLED_MS = 60_000;

/** Asks until it is known what became of the command. Answers how to give up. */
export function followExchangeCommand(key: string, tell: (learned: LearnedOfExchange) => void): () => void {
  const begunAt = steadyNow();
  let sentAt = performance.now();
  const look = async (): Promise<LearnedOfExchange | null> => {
    const open = openExchangeCommands.get(key);
    if (!open) return null;
    const { command, at, newStop } = open;
    const trace = await traceOf(command, key, newStop);
    if (typeof trace === "object") return trace;
    const maySend = !newStop || command.kind !== "cancelPlan" || (await mayGo(command, newStop));
    if (maySend && isStillWanted(key, command, Math.max(Math.abs(Date.now() - at), steadyNow() - begunAt))) {
      sentAt = performance.now();
      const learned = await sendAgain(command, key);
      if (learned) return learned;
    } else if (trace === "none" && performance.now() - sentAt > SETTLED_MS) return { what: "didNotRun" };
    throw new Error("not known yet");
  };
  return keepAsking(look, (learned) => learned && tell(learned));
}

/** Whether the command takes away a stop that another one has taken the place of: it is wanted until that is done. */
export const isOldStop = ({ command, newStop }: Pick<OpenExchangeCommand, "command" | "newStop">): boolean =>
  command.kind === "cancelPlan" && newStop !== undefined;

/** Without the new stop the old one is the only one, and one that was changed since, on whatever device, is wanted. */
async function mayGo({ request }: CancelCommand, newStop: NewStop): Promise<boolean> {
  const plans = await plansOf(newStop.request.exchange, newStop.request.symbol);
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

/** Holds the command's place: whoever sends another one in its stead at this moment must not get both. */
async function sendAgain(command: ExchangeCommand, key: string): Promise<LearnedOfExchange | null> {
  const place = placeOfCommand(command);
  let learned: LearnedOfExchange | null = null;
  await whileFree(place, { action: actionOf(command), side: place.side }, async () => {
    const outcome = await runExchangeCommand(command, key);
    if (saysNothingRan(outcome)) learned = { what: "didNotRun", why: outcome.message };
    if (outcome.result !== "done") return;
    const trace = command.kind === "order" ? await soonTraced(command, key) : null;
    learned = trace ?? (isWaiting(command) ? { what: "placed" } : { what: "ran", isUnseen: true });
  });
  return learned;
}

function isStillWanted(key: string, { kind, request }: ExchangeCommand, age: number): boolean {
  const open = openExchangeCommands.get(key);
  if (!open || open.isStep) return false;
  if (isOldStop(open)) return true;
  const isStop = kind === "plan" && request.action === "close";
  if (age > (isStop ? SEND_STOP_AGAIN_MS : SEND_AGAIN_MS)) return false;
  // Who was asked and has sent another order meanwhile doesn't want both.
  return kind === "cancel" || kind === "cancelPlan" || CommandsStore.getState().open.has(key);
}

/** What is carried out lies in the market first. */
const isWaiting = ({ kind, request }: ExchangeCommand) =>
  kind === "plan" || (kind === "order" && request.orderType === "limit");

/**
 * Whether the refusal of a repetition tells of the first attempt too. The server looks for the key before it judges an
 * order; what stops a request before that, or comes from the exchange, says nothing.
 */
const saysNothingRan = ({ result, errorKey = "" }: ExchangeOutcome) =>
  result === "refused" && JUDGED.includes(errorKey);

const JUDGED = [
  "leverageAck",
  "insufficientBalance",
  "symbolNotTradeable",
  "notSupported",
  "precision",
  "tooSmall",
  "invalidInput",
];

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

import { startLimit } from "../../../../src/page-api/limit";
import { ticketKey } from "../../../state/accounts/mt-position";
import { newClientId } from "../../../state/client-id";
import { keepAsking } from "../../../state/poll";
import { steadyNow, worldTime } from "../../../state/when";
import { t } from "../../../texts";
import { askFirst } from "../../commands/ask-first";
import { isTooLate } from "../../commands/press";
import { logProtokoll } from "../../commands/protocol-store";
import {
  answerQuestions,
  CommandsStore,
  closeQuestion,
  isInTheWay,
  leaveOpen,
  runningAt,
  warningAt,
  whileFree,
} from "../../commands/running-commands";
import { tellFault, tellLearned, tellOutcome } from "../../commands/tell-outcome";
import { wakeExchange } from "../pair/account-news";
import {
  actionOf,
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  isPositionPlan,
  nameOfCommand,
  type OrderCommand,
  placeOfCommand,
  placesInTheWay,
  unclearOutcome,
} from "./exchange-commands";
import { followExchangeCommand, isOldStop, type OpenExchangeCommand, openExchangeCommands } from "./exchange-follow-up";
import { type LearnedOfExchange, type NewStop, soonTraced, whatWasThere } from "./order-traces";
import { partlyText, runCommand } from "./run-command";

export interface CommandPress {
  panelId: string;
  /** What to say once it is done. Without it only a failure is told: the command is one step of several. */
  done?: (outcome: ExchangeOutcome) => string;
  /** What a failure means for the whole. It then stays until it was read. Null: the caller has told it himself. */
  failed?: (outcome: ExchangeOutcome) => string | null;
  /** The user has read that an earlier command may still run there. */
  isWanted?: boolean;
  /** Called when he says yes to another one: everything is to be checked again by then. */
  onWanted: () => void;
  /** Looks once more, with the place already taken, whether it may leave. What it answers is told, and nothing is sent. */
  lastLook?: () => Promise<string | null>;
  /** By the steady clock, where something had to be looked up since. */
  pressedAt?: number;
}

/**
 * Sends what was pressed for, unless something is on its way to the same place, or may still be and the user hasn't said
 * that he wants another one. Null when nothing was sent; the user has been told why.
 */
export const pressExchangeCommand = (command: ExchangeCommand, press: CommandPress): Promise<ExchangeOutcome | null> =>
  pressExchangeAction(command, press, (pressedAt) => sendExchangeCommand(command, { ...press, pressedAt }));

/**
 * The same road for an action of several steps, which is told when it was pressed for; `command` names it and its place.
 * Null from it: nothing was sent.
 */
export async function pressExchangeAction(
  command: ExchangeCommand,
  press: CommandPress,
  action: (pressedAt: number) => Promise<ExchangeOutcome | null>,
): Promise<ExchangeOutcome | null> {
  if (!isWayFree(command, press)) return null;
  const place = placeOfCommand(command);
  const closeAnswered = answerQuestions(place);
  const { pressedAt = steadyNow() } = press;
  let outcome: ExchangeOutcome | null = null;
  await whileFree(place, { action: actionOf(command), side: place.side }, async () => {
    if (press.lastLook) {
      const fault = await press.lastLook();
      if (fault) return tellFault(press.panelId, fault);
      if (isTooLate(pressedAt)) return tellFault(press.panelId, t("trade.tooLate"));
    }
    outcome = await action(pressedAt);
    if (outcome && outcome.result !== "refused" && outcome.result !== "unsent") closeAnswered();
  });
  return outcome;
}

/** Whether nothing stands against the command. Else the user has been told why, or asked whether he wants it anyway. */
function isWayFree(command: ExchangeCommand, press: CommandPress): boolean {
  const { panelId, isWanted = false, onWanted } = press;
  const place = placeOfCommand(command);
  if (isInTheWay(runningAt(CommandsStore.getState(), place), actionOf(command))) {
    tellFault(panelId, t("cryptoTrade.err.inProgress"));
    return false;
  }
  const warning = warningAt(place);
  if (!warning || isWanted) return true;
  askFirst(panelId, { place, warning, command: nameOfCommand(command), onYes: onWanted });
  return false;
}

interface SentCommand extends Pick<CommandPress, "panelId" | "done" | "failed"> {
  pressedAt: number;
  step?: string;
  replaces?: CancelCommand | undefined;
  newStop?: NewStop | undefined;
}

/** By the exchange's ids, the orders that were pressed for since the page was loaded. None of them is a maker run's. */
export const pressedOrders = new Set<string>();

/**
 * Sends a command under a key of its own and tells what became of it. What is unclear is followed up until it is known,
 * also by a page that is loaded anew. Callers hold `whileFree`. `step`: the key of a command that is nothing without the
 * next one. It stays written down until the caller forgets it, so that a page that ends in between tells of it. `replaces`:
 * what the caller cancels once this is done; while that is unclear, the follow-up sees to it. `newStop`: on the stop that
 * replaces another, and on the cancel of that one, which is then followed up until the old stop is gone.
 */
export async function sendExchangeCommand(
  command: ExchangeCommand,
  { panelId, done, failed, pressedAt, step, replaces, newStop }: SentCommand,
): Promise<ExchangeOutcome> {
  const key = step ?? newClientId();
  const before = { ...whatWasThere(command), ...(newStop && { newStop }) };
  openExchangeCommands.note(key, { command, panelId, at: worldTime(), replaces, ...before });
  onTheirWay.add(key);
  const answered = await runCommand(command, key, pressedAt, () => openExchangeCommands.get(key) !== undefined);
  const outcome = isOldStop({ command, newStop }) ? untilItIsGone(answered) : answered;
  onTheirWay.delete(key);
  logOutcome(command, outcome);
  if (command.kind === "order" && outcome.reply?.orderId) pressedOrders.add(String(outcome.reply.orderId));
  if (outcome.result === "done") {
    const text = done && (outcome.message || done(outcome));
    if (text) tell(key, command, panelId, outcome, text);
  } else {
    const message = failed ? failed(outcome) : outcome.message;
    if (message !== null) tell(key, command, panelId, { ...outcome, message }, "", failed && true);
  }
  if (outcome.result === "unclear") pursue(key);
  else if (!step) openExchangeCommands.forget(key);
  if (outcome.isUnseen && command.kind === "order")
    lookAgain(command, key, panelId, outcome.message && done ? done(outcome) : "");
  return outcome;
}

/** Some exchanges never find an order by our name. */
const LOOKED_FOR_MS = 3_600_000;

/** An exchange's look-up may be far behind its market: what it has taken may have been filled by half, or not at all. */
function lookAgain(command: OrderCommand, key: string, panelId: string, done: string): void {
  const look = async () => {
    const learned = await soonTraced(command, key);
    if (!learned) throw new Error("not known yet");
    return learned;
  };
  const endAsking = keepAsking(look, (learned) => {
    end();
    if (learned.what === "partly" || learned.what === "didNotRun") tellOfLearned(command, key, panelId, learned);
    else if (done) tell(key, command, panelId, { result: "done", message: "" }, done);
  });
  const endLimit = startLimit(LOOKED_FOR_MS, () => end());
  const end = () => {
    endAsking();
    endLimit();
    followUps.delete(key);
  };
  followUps.set(key, end);
}

/** Answers whether the exchange has it. */
function tellOfLearned(command: ExchangeCommand, id: string, panelId: string, learned: LearnedOfExchange): boolean {
  const isThere = learned.what === "ran" || learned.what === "placed";
  const text = learnedText(learned, nameOfCommand(command));
  tellLearned({ id, panelId, text, isThere, where: protocolPlace(command) });
  return isThere;
}

/** Whatever stands against the cancel of an old stop now: two must not stay there for good. */
const untilItIsGone = (outcome: ExchangeOutcome): ExchangeOutcome =>
  outcome.result === "done" || outcome.result === "unclear"
    ? outcome
    : { ...outcome, ...bothThere(), message: `${bothThere().message} ${outcome.message}` };

const bothThere = () => ({ result: "unclear", message: t("chartOrder.alterStopNoch") }) as const;

/** Whoever sent them hears of them himself. */
const onTheirWay = new Set<string>();

/** No trader waits so long for an order. A stop that was moved before a weekend still has its old one beside it. */
const tooLateMs = (open: OpenExchangeCommand) => (open.replaces || isOldStop(open) ? 7 : 1) * 86_400_000;

/** Takes up what was on its way or unclear when the page ended. */
export function resumeExchangeCommands(): () => void {
  for (const [key, open] of Object.entries(openExchangeCommands.store.getState().commands)) {
    if (onTheirWay.has(key)) continue;
    if (Math.abs(worldTime() - open.at) > tooLateMs(open)) openExchangeCommands.forget(key);
    else takeUp(key, open);
  }
  return () => {
    for (const end of followUps.values()) end();
    followUps.clear();
  };
}

function takeUp(key: string, open: OpenExchangeCommand): void {
  const { command, panelId } = open;
  tell(key, command, panelId, isOldStop(open) ? bothThere() : unclearOutcome(command));
  pursue(key);
}

/** By key: how to end them. */
const followUps = new Map<string, () => void>();

function pursue(key: string): void {
  const open = openExchangeCommands.get(key);
  if (!open || followUps.has(key)) return;
  const { command, panelId, replaces, newStop } = open;
  const name = nameOfCommand(command);
  // A second cancel does no harm when the first one still comes.
  if (command.kind === "order" || command.kind === "plan")
    leaveOpen(key, placesInTheWay(command), t("trade.mayStillRun", { command: name }));
  const end = followExchangeCommand(key, (learned) => {
    followUps.delete(key);
    openExchangeCommands.forget(key);
    closeQuestion(key);
    const isThere = tellOfLearned(command, key, panelId, learned);
    wakeExchange(command.request.exchange);
    if (!isThere || !replaces) return;
    // Not sent at once: the user may have deleted the new stop since.
    const old = { command: replaces, panelId, at: worldTime(), newStop };
    const next = newClientId();
    openExchangeCommands.note(next, old);
    takeUp(next, old);
  });
  followUps.set(key, end);
}

function learnedText(learned: LearnedOfExchange, command: string): string {
  if (learned.what === "ran") return t("trade.commandRan", { command });
  if (learned.what === "placed") return `${command}: ${t("cryptoTrade.orderPlaced")}`;
  if (learned.what === "gone") return t("trade.orderGone", { command });
  if (learned.what === "partly") return `${command}: ${partlyText(learned)}`;
  return t("trade.commandDidNotRun", { command });
}

function tell(
  key: string,
  command: ExchangeCommand,
  panelId: string,
  outcome: ExchangeOutcome,
  text = "",
  isVital = placeOfCommand(command).side !== undefined || isPositionPlan(command),
): void {
  const { account, symbol, side, ticket = side && `${symbol} ${side}` } = placeOfCommand(command);
  const told = {
    id: key,
    name: nameOfCommand(command),
    panelId,
    ticket: ticket && ticketKey(account, ticket),
    isVital,
  };
  tellOutcome(told, outcome, { text: outcome.message || text });
}

function logOutcome(command: ExchangeCommand, { result, message }: ExchangeOutcome): void {
  const isCancel = ["cancel", "cancelPlan", "deletePlan"].includes(command.kind);
  const art = result !== "done" ? "fehler" : isCancel ? "storno" : "order";
  logProtokoll(art, protocolPlace(command), [nameOfCommand(command), message].filter(Boolean).join(": "));
}

/** As the runs of the same position are named there. */
const protocolPlace = (command: ExchangeCommand): string => {
  const { request } = command;
  const side = isPositionPlan(command) ? command.holdSide : "side" in request && request.side;
  return [request.exchange, request.symbol, side].filter(Boolean).join(" ");
};

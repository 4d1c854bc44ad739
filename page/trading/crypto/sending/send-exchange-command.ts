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
import { clientOidOf } from "../client-oid";
import { notePlacedOrder } from "../orders/placed-orders";
import { wakeExchange } from "../pair/account-news";
import {
  actionOf,
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  isPositionPlan,
  nameOfCommand,
  type OrderCommand,
  pairAndAccount,
  placeOfCommand,
  placesInTheWay,
  unclearOutcome,
} from "./exchange-commands";
import { followExchangeCommand, isOldStop, type OpenExchangeCommand, openExchangeCommands } from "./exchange-follow-up";
import { type LearnedOfExchange, type NewStop, soonTraced, whatWasThere } from "./order-traces";
import { partlyText, runCommand } from "./run-command";

export interface CommandPress {
  panelId: string;
  /** Returns the success message. Without `done`, only failures are shown. */
  done?: (outcome: ExchangeOutcome) => string;
  /** Returns a failure message that stays until the user closes it. Null if the user has already seen a message. */
  failed?: (outcome: ExchangeOutcome) => string | null;
  /** True if the user knows that an earlier command may still run, and wants to send this one anyway. */
  isWanted?: boolean;
  /** Called if the user accepts that an earlier command may still run. Must start the action again, with all checks. */
  onWanted: () => void;
  /** A last check just before the command is sent. Returns the reason not to send it, or null. */
  lastLook?: () => Promise<string | null>;
  /** When the user pressed the button, as a `steadyNow` time. Default: now. */
  pressedAt?: number;
}

/**
 * Sends the command for which the user has pressed a button. Nothing is sent while a conflicting command for the same
 * order, position or pair is running. If an earlier command may still be running, the user is asked first. Returns null
 * if no attempt was made to send the command. The user has then been told why, or is being asked.
 */
export const pressExchangeCommand = (command: ExchangeCommand, press: CommandPress): Promise<ExchangeOutcome | null> =>
  pressExchangeAction(command, press, (pressedAt) => sendExchangeCommand(command, { ...press, pressedAt }));

/**
 * Does the same as `pressExchangeCommand` for an action with several steps, such as moving an order. `action` performs
 * the steps: it gets the time of the press, and returns null if it has already told the user why the action wasn't
 * completed. `command` isn't sent, but used for messages and to find conflicting commands.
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

/** Returns true if the command may be sent. Otherwise, tells the user why not, or asks whether to send it anyway. */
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

/**
 * Sends a command and shows its outcome. If the outcome is unclear, the command is checked until its outcome is known,
 * even after a reload. Call this within `whileFree`, so that no conflicting command runs at the same time.
 *
 * - `step`: the key with which the command is sent and stored. Default: a new key. Only set for the first of two
 *   commands that belong together, such as the cancel before an order is placed again. The first command then stays
 *   stored until the caller removes it after the second one. So if the page is reloaded in between, the next page tells
 *   the user about the first command.
 * - `replaces`: only set for a new stop. This is the command that cancels the old stop. The caller sends it when the
 *   new stop was placed. If that is unclear at first, it is sent automatically once the exchange is known to have the
 *   new stop.
 * - `newStop`: describes the new stop. Set for the new stop itself, and for the cancel of the old one. The cancel is
 *   repeated until the old stop is gone, or until it must stay, for example because the new stop doesn't exist.
 */
export async function sendExchangeCommand(
  command: ExchangeCommand,
  { panelId, done, failed, pressedAt, step, replaces, newStop }: SentCommand,
): Promise<ExchangeOutcome> {
  const key = step ?? newClientId();
  const before = { ...whatWasThere(command), ...(newStop && { newStop }) };
  openExchangeCommands.note(key, { command, panelId, at: worldTime(), replaces, ...before });
  keysBeingSent.add(key);
  const answered = await runCommand(command, key, pressedAt, () => openExchangeCommands.get(key) !== undefined);
  const outcome = isOldStop({ command, newStop }) ? unclearUntilGone(answered) : answered;
  keysBeingSent.delete(key);
  logOutcome(command, outcome);
  const { reply } = outcome;
  const { kind, request } = command;
  if (kind === "order" && request.orderType === "limit" && reply?.orderId)
    notePlacedOrder(request.exchange, String(reply.orderId), clientOidOf(request.market, key, reply));
  if (outcome.result === "done") {
    const text = done && (outcome.insteadOfDone || done(outcome));
    if (text) tell(key, command, panelId, outcome, text);
  } else {
    const message = failed ? failed(outcome) : outcome.message;
    if (message !== null) tell(key, command, panelId, { ...outcome, message }, "", failed && true);
  }
  if (outcome.result === "unclear") startCheck(key);
  else if (!step) openExchangeCommands.forget(key);
  if (outcome.isFillUnknown && command.kind === "order")
    lookAgain(command, key, panelId, { reply, done: outcome.insteadOfDone && done ? done(outcome) : "" });
  return outcome;
}

/** `lookAgain` gives up after this time, because some exchanges never find an order by its client order id. */
const LOOKED_FOR_MS = 3_600_000;

/** Checks an accepted order until the exchange can say how much of it was filled, which may be a part or nothing. */
function lookAgain(
  command: OrderCommand,
  key: string,
  panelId: string,
  { reply, done }: Pick<ExchangeOutcome, "reply"> & { done: string },
): void {
  const clientOid = clientOidOf(command.request.market, key, reply);
  const look = async () => {
    const learned = await soonTraced(command, clientOid);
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

/** Shows an outcome that wasn't known at first. Returns true if the command was carried out or its order is open. */
function tellOfLearned(command: ExchangeCommand, id: string, panelId: string, learned: LearnedOfExchange): boolean {
  const isThere = learned.what === "ran" || learned.what === "placed";
  const text = learnedText(learned, nameOfCommand(command));
  tellLearned({ id, panelId, text, isThere, where: protocolPlace(command) });
  return isThere;
}

/** Reports a failed cancel of an old stop as unclear, because only an unclear cancel is sent again later. */
const unclearUntilGone = (outcome: ExchangeOutcome): ExchangeOutcome =>
  outcome.result === "done" || outcome.result === "unclear"
    ? outcome
    : { ...outcome, ...bothThere(), message: `${bothThere().message} ${outcome.message}` };

const bothThere = () => ({ result: "unclear", message: t("chartOrder.alterStopNoch") }) as const;

/**
 * The keys of the commands that are being sent now. `resumeExchangeCommands` doesn't check these commands, because
 * `sendExchangeCommand` will show their outcomes.
 */
const keysBeingSent = new Set<string>();

/**
 * Returns the age in ms up to which a stored command is still checked after the page was loaded again. Usually, this is
 * a day. It is a week if an old stop may have to be cancelled, because that stop still exists after a weekend.
 */
const tooLateMs = (open: OpenExchangeCommand) => (open.replaces || isOldStop(open) ? 7 : 1) * 86_400_000;

/**
 * Call after a sign-in. Checks the stored commands whose outcome isn't known yet, for example because the page was
 * reloaded before the answer arrived. Returns a function that ends all checks.
 */
export function resumeExchangeCommands(): () => void {
  for (const [key, open] of Object.entries(openExchangeCommands.store.getState().commands)) {
    if (keysBeingSent.has(key)) continue;
    if (Math.abs(worldTime() - open.at) > tooLateMs(open)) openExchangeCommands.forget(key);
    else resumeCheck(key, open);
  }
  return () => {
    for (const end of followUps.values()) end();
    followUps.clear();
  };
}

function resumeCheck(key: string, open: OpenExchangeCommand): void {
  const { command, panelId } = open;
  tell(key, command, panelId, isOldStop(open) ? bothThere() : unclearOutcome(command));
  startCheck(key);
}

/** The functions that stop checking what became of a command, by the key of the command. */
const followUps = new Map<string, () => void>();

function startCheck(key: string): void {
  const open = openExchangeCommands.get(key);
  if (!open || followUps.has(key)) return;
  const { command, panelId, replaces, newStop } = open;
  const name = nameOfCommand(command);
  // If it isn't known what became of a new order, warn the user before the next command, because the same order could
  // be placed twice. Other commands need no warning: a second cancel, for example, does no harm.
  if (command.kind === "order" || command.kind === "plan")
    leaveOpen(key, placesInTheWay(command), t("trade.mayStillRun", { command: name }));
  const end = followExchangeCommand(key, (learned) => {
    followUps.delete(key);
    openExchangeCommands.forget(key);
    closeQuestion(key);
    const isThere = tellOfLearned(command, key, panelId, learned);
    wakeExchange(command.request.exchange);
    if (!isThere || !replaces) return;
    // Don't cancel the old stop directly, because the user may have deleted the new stop since. `resumeCheck` cancels
    // the old stop only if the new one still exists.
    const old = { command: replaces, panelId, at: worldTime(), newStop };
    const next = newClientId();
    openExchangeCommands.note(next, old);
    resumeCheck(next, old);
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
  // Most success messages don't name the account, because they appear on its chart. The title is shown only elsewhere.
  const title = pairAndAccount(command.request);
  tellOutcome(told, outcome, text.includes(title) ? { text } : { title, text });
}

function logOutcome(command: ExchangeCommand, { result, message, insteadOfDone }: ExchangeOutcome): void {
  const isCancel = ["cancel", "cancelPlan", "deletePlan"].includes(command.kind);
  const art = result !== "done" ? "fehler" : isCancel ? "storno" : "order";
  logProtokoll(
    art,
    protocolPlace(command),
    [nameOfCommand(command), insteadOfDone || message].filter(Boolean).join(": "),
  );
}

/**
 * Returns the exchange, pair and side as the log shows them, such as "bitget BTCUSDT long". `protocolPlaceOf` does the
 * same for maker runs (limit orders that follow the price), so both must return the same text.
 */
const protocolPlace = (command: ExchangeCommand): string => {
  const { request } = command;
  const side = isPositionPlan(command) ? command.holdSide : "side" in request && request.side;
  return [request.exchange, request.symbol, side].filter(Boolean).join(" ");
};

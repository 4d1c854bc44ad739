import { isCurrent } from "../../../state/accounts/account-figures";
import {
  accountNewsNow,
  changeMtPosition,
  followAccounts,
  openMtPositions,
} from "../../../state/accounts/account-news";
import { type MtPosition, restOf, ticketKey } from "../../../state/accounts/mt-position";
import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { formatLots, formatPrice } from "../../../ui";
import { askFirst } from "../../commands/ask-first";
import { answerQuestions, warningAt } from "../../commands/running-commands";
import { correctLater, tellFault } from "../../commands/tell-outcome";
import { targetById } from "./command-target";
import type { Learned, SentCommand } from "./command-traces";
import {
  closeMtPartial,
  closeMtPosition,
  type MtClose,
  type MtCommandOutcome,
  type MtCommandTarget,
  modifyMtPosition,
  newCloseAllCommandId,
  newPositionCommandId,
  notInList,
} from "./mt-commands";
import { mayBeClosing, OpenCommandsStore } from "./open-commands";
import { markPartClosed, type PositionId } from "./part-closes";
import { commandName, sendCommand, sideName } from "./send-command";

/** How the user asked to close a position. */
export interface ClosePress {
  panelId: string;
  /** True if the user has read that an earlier close may still run, and wants to close anyway. */
  isWanted?: boolean | undefined;
  /**
   * Called when the user wants to close despite a warning. Must call `closePosition` or `closePositionPart` again, with
   * `isWanted` true.
   */
  onWanted: () => void;
}

/**
 * Closes a position, and shows the outcome. Resolves to false if this call certainly closed nothing, for example
 * because the user must confirm the close first. Resolves to true if the position was closed, or may have been closed.
 *
 * Call this function, `closePositionPart` and `movePositionLevel` within `whileFree`, so that no conflicting command
 * for the position runs at the same time.
 */
export function closePosition(position: PositionId, press: ClosePress): Promise<boolean> {
  const text = closedText(position);
  return close(position, press, {
    action: "close",
    send: closeMtPosition,
    done: () => text,
    settle: () => change(position, null),
  });
}

/**
 * Returns the message that a position was closed. Call this while the position is still open. The message also contains
 * side, size and symbol, because the list of positions shows no tickets, and the user may have closed the wrong one.
 */
function closedText(position: PositionId): string {
  const text = t("chart.posCloseOk", { ticket: position.ticket });
  const { symbol, side, size } = aimOf(position, { action: "close" });
  return symbol ? `${sideName(side)} ${formatLots(size)} ${symbol}: ${text}` : text;
}

/** `before` is the position's volume that the list showed when the user asked to close a part of it. */
export async function closePositionPart(
  position: PositionId,
  press: ClosePress,
  volume: number,
  before: number | null,
): Promise<boolean> {
  const isSent = await close(position, press, {
    action: "part",
    size: volume,
    send: (close) => closeMtPartial({ ...close, volume }),
    done: ({ message }, symbol) =>
      t("trade.feedbackSuccess", { side: t("positions.close"), volume: formatLots(volume), symbol, message }),
    settle: () => markPartClosed(position, before),
  });
  // MetaTrader 4 gives the rest of the position a new ticket, and refuses all commands for the old one. So block the
  // position's buttons until the account lists the rest, and the screen shows that.
  if (isSent && isMt4(position)) {
    const until = steadyNow() + LIST_LAG_MS;
    while (heldPosition(position)?.volume === before && steadyNow() < until) await wait(LOOK_PAUSE_MS);
    await wait(REDRAWN_MS);
  }
  return isSent;
}

const LOOK_PAUSE_MS = 100;
/** Longer than the pause between two redraws of the positions, while the user is using the terminal. */
const REDRAWN_MS = 500;

export const movePositionLevel = (
  position: PositionId,
  panelId: string,
  kind: "sl" | "tp",
  price: number,
  digits: number,
): Promise<MtCommandOutcome> =>
  command(position, panelId, {
    action: "modify",
    level: { kind, price },
    send: (modify) => modifyMtPosition({ ...modify, [kind]: price }),
    done: () => t(kind === "sl" ? "chart.posModSlOk" : "chart.posModTpOk", { price: formatPrice(price, digits) }),
    // Show the new price in the list of positions, if the position is still open. Remove the reported profit at the
    // stop or target, because the profit was calculated for the old price.
    settle: () => heldPosition(position) && change(position, { [kind]: price, [`${kind}Profit`]: null }),
  });

/**
 * Closes one of many positions that are closed together. Shows no question and no message: the caller has already
 * warned the user about earlier commands that may still be running, and shows one message for all positions.
 *
 * If the position's account is no longer in the list of accounts, the command goes through the server, which knows
 * whether the account still exists.
 */
export const closeAmongOthers = (
  position: PositionId,
  panelId: string,
  onLearned: (found: Learned) => void,
): Promise<MtCommandOutcome> => {
  const { connectionId } = position;
  return wantedClose(position, panelId, {
    action: "close",
    id: newCloseAllCommandId(),
    conn: targetById(connectionId) ?? { connectionId, local: false, platform: "mt5" },
    send: closeMtPosition,
    done: () => "",
    settle: () => change(position, null),
    onLearned,
  });
};

/**
 * Closes a position or a part of it. If an earlier close may still be running, the user must confirm first. Closing
 * half of a position twice would close all of it, and on a netting account, closing everything twice can open the
 * opposite position.
 */
async function close(position: PositionId, press: ClosePress, what: PositionCommand): Promise<boolean> {
  const { panelId, isWanted, onWanted } = press;
  if (hasGone(position)) return false;
  const place = { account: position.connectionId, ticket: position.ticket };
  // If an earlier close may still be running, ask the user before every close. If an earlier close has ended but closed
  // only a part, ask only before another partial close, so that one press is enough to close the rest.
  const mayAsk = what.action === "part" || mayBeClosing(OpenCommandsStore.getState(), place.account, place.ticket);
  const warning = mayAsk ? warningAt(place) : null;
  if (warning && !isWanted) {
    const held = heldPosition(position)?.volume;
    const onYes = () => {
      // Close the position only if its size is still the same. Otherwise, an earlier close command has probably been
      // carried out while the user was reading the question.
      if (heldPosition(position)?.volume === held) onWanted();
      else tellFault(panelId, t("trade.ticketChanged"));
    };
    askFirst(panelId, { place, warning, command: commandName(aimOf(position, what)), onYes });
    return false;
  }
  const correctOnceGone = correctionOf(position, panelId);
  const { result } = await wantedClose(position, panelId, what);
  const hasFailed = result === "refused" || result === "unsent";
  if (hasFailed) correctOnceGone();
  return !hasFailed;
}

/**
 * Returns a function that corrects the failure message if the position is closed after all, for example by its stop.
 * Call `correctionOf` before the close, while the position is still open. If only a part of the position was closed on
 * MetaTrader 4, the ticket disappears, too, but the rest is still open under a new ticket.
 */
function correctionOf(position: PositionId, panelId: string): () => void {
  const text = closedText(position);
  const whole = heldPosition(position);
  const former = openMtPositions(accountNewsNow());
  const isClosed = () => hasGone(position) && !(whole && restOnMt4(whole, former));
  return () =>
    correctLater(panelId, ticketKey(position.connectionId, position.ticket), (say) =>
      followAccounts(() => isClosed() && say(text)),
    );
}

const isMt4 = ({ connectionId }: Pick<PositionId, "connectionId">): boolean =>
  targetById(connectionId)?.platform === "mt4";

/**
 * Returns the open rest of `whole` if MetaTrader 4 has closed a part of it (see `restOf`). On MetaTrader 5, the rest keeps
 * its ticket, so a smaller position with the same price is always a different one.
 */
export const restOnMt4 = (whole: MtPosition, former: readonly MtPosition[]): MtPosition | undefined =>
  isMt4(whole) ? restOf(whole, former, openMtPositions(accountNewsNow())) : undefined;

/** Closes the position without a question. Call this only after the user has confirmed all warnings. */
async function wantedClose(position: PositionId, panelId: string, what: PositionCommand): Promise<MtCommandOutcome> {
  const closeAnswered = answerQuestions({ account: position.connectionId, ticket: position.ticket });
  const outcome = await command(position, panelId, what);
  if (outcome.result !== "refused" && outcome.result !== "unsent") closeAnswered();
  return outcome;
}

const change = ({ connectionId, ticket }: PositionId, to: Partial<MtPosition> | null) =>
  changeMtPosition(connectionId, ticket, to);

interface PositionCommand extends Pick<SentCommand, "action" | "level"> {
  /** Default: the volume of the position. */
  size?: number;
  send: (close: MtClose) => Promise<MtCommandOutcome>;
  done: (outcome: MtCommandOutcome, symbol: string) => string;
  /** Called after the command was carried out. */
  settle: () => void;
  id?: string;
  conn?: MtCommandTarget;
  onLearned?: (found: Learned) => void;
}

function command(position: PositionId, panelId: string, what: PositionCommand): Promise<MtCommandOutcome> {
  const { id = newPositionCommandId(), conn = targetById(position.connectionId), send, done, settle, onLearned } = what;
  const aim = aimOf(position, what);
  return sendCommand({ ...aim, id, panelId, done: (told) => done(told, aim.symbol), onLearned }, async (sending) => {
    const answer = conn ? await send({ ...sending, conn, ticket: position.ticket }) : notInList();
    if (answer.result === "done") settle();
    return answer;
  });
}

function aimOf(
  position: PositionId,
  { action, level, size }: Pick<PositionCommand, "action" | "level" | "size">,
): Omit<SentCommand, "before"> {
  const { symbol, type, volume, openPrice } = heldPosition(position) ?? {};
  return {
    action,
    ...(level && { level }),
    account: position.connectionId,
    ticket: position.ticket,
    ...(isMt4(position) && { openPrice }),
    symbol: symbol ?? "",
    side: type ?? "",
    size: size ?? volume ?? 0,
  };
}

/**
 * Returns true if the position is closed. Check this before a close, because the user may have pressed a button in an
 * outdated list or chart.
 */
export function hasGone(position: PositionId): boolean {
  const { positions, now } = accountNewsNow();
  return isCurrent(positions.get(position.connectionId)?.receivedAt, now) && !heldPosition(position);
}

/** Returns the price at which the position would close now. Undefined while its account sends no data. */
export const closingPriceOf = (position: PositionId): number | undefined => {
  const { positions, now } = accountNewsNow();
  const isTold = isCurrent(positions.get(position.connectionId)?.receivedAt, now);
  return (isTold && heldPosition(position)?.currentPrice) || undefined;
};

const heldPosition = ({ connectionId, ticket }: PositionId): MtPosition | undefined =>
  accountNewsNow()
    .positions.get(connectionId)
    ?.rows.find((row) => row.ticket === ticket);

import { isCurrent } from "../../../state/accounts/account-figures";
import { accountNewsNow, changeMtPosition, followAccounts } from "../../../state/accounts/account-news";
import { type MtPosition, ticketKey } from "../../../state/accounts/mt-position";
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
import type { PositionId } from "./part-closes";
import { markPartClosed } from "./part-closes";
import { commandName, sendCommand } from "./send-command";

/** How a close is pressed for. */
export interface ClosePress {
  panelId: string;
  /** The user has read that an earlier close may still run. */
  isWanted?: boolean | undefined;
  /** Called when he says yes to another one. */
  onWanted: () => void;
}

/**
 * What table and chart do to an open position, and how they tell of it. What a command did stands in the one list before
 * the position is free again. Callers hold `whileFree` from the press on. A close answers whether it did something, or may
 * have.
 */
export const closePosition = (position: PositionId, press: ClosePress): Promise<boolean> =>
  close(position, press, {
    action: "close",
    send: closeMtPosition,
    done: () => t("chart.posCloseOk", { ticket: position.ticket }),
    settle: () => change(position, null),
  });

/** `before`: the lots that the list showed when a part of them was to be closed. */
export const closePositionPart = (
  position: PositionId,
  press: ClosePress,
  volume: number,
  before: number | null,
): Promise<boolean> =>
  close(position, press, {
    action: "part",
    size: volume,
    send: (close) => closeMtPartial({ ...close, volume }),
    done: ({ message }, symbol) =>
      t("trade.feedbackSuccess", { side: t("positions.close"), volume: formatLots(volume), symbol, message }),
    settle: () => markPartClosed(position, before),
  });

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
    // The money reported for the old level says nothing about the new one.
    // Meanwhile it may have been closed.
    settle: () => heldPosition(position) && change(position, { [kind]: price, [`${kind}Profit`]: null }),
  });

/**
 * One of many that are closed at once, whose question has named what may still run: whoever closes them tells of them
 * together. An account that has just left the list is asked through the server, which knows whether it is still there.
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
 * While an earlier close may still run, another one asks first: two halves are the whole position, and on an account that
 * nets, a second whole one can open the opposite.
 */
async function close(position: PositionId, press: ClosePress, what: PositionCommand): Promise<boolean> {
  const { panelId, isWanted, onWanted } = press;
  if (hasGone(position)) return false;
  const place = { account: position.connectionId, ticket: position.ticket };
  // What an earlier part left over stands against the next part alone: getting out takes one press.
  const mayAsk = what.action === "part" || mayBeClosing(OpenCommandsStore.getState(), place.account, place.ticket);
  const warning = mayAsk ? warningAt(place) : null;
  if (warning && !isWanted) {
    const held = heldPosition(position)?.volume;
    const onYes = () => {
      // The first close may have run while the question stood there.
      if (heldPosition(position)?.volume === held) onWanted();
      else tellFault(panelId, t("trade.ticketChanged"));
    };
    askFirst(panelId, { place, warning, command: commandName(aimOf(position, what)), onYes });
    return false;
  }
  const { result } = await wantedClose(position, panelId, what);
  const isInVain = result === "refused" || result === "unsent";
  if (isInVain) correctOnceGone(position, panelId);
  return !isInVain;
}

/** Its stop, the broker or another machine may close it after all. */
const correctOnceGone = (position: PositionId, panelId: string): void =>
  correctLater(panelId, ticketKey(position.connectionId, position.ticket), (say) =>
    followAccounts(() => hasGone(position) && say(t("chart.posCloseOk", { ticket: position.ticket }))),
  );

/** The user has read whatever stands against it. */
async function wantedClose(position: PositionId, panelId: string, what: PositionCommand): Promise<MtCommandOutcome> {
  const closeAnswered = answerQuestions({ account: position.connectionId, ticket: position.ticket });
  const outcome = await command(position, panelId, what);
  if (outcome.result !== "refused" && outcome.result !== "unsent") closeAnswered();
  return outcome;
}

const change = ({ connectionId, ticket }: PositionId, to: Partial<MtPosition> | null) =>
  changeMtPosition(connectionId, ticket, to);

interface PositionCommand extends Pick<SentCommand, "action" | "level"> {
  /** Of the position, when absent. */
  size?: number;
  send: (close: MtClose) => Promise<MtCommandOutcome>;
  done: (outcome: MtCommandOutcome, symbol: string) => string;
  /** Once it was carried out. */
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

function aimOf(position: PositionId, { action, level, size }: PositionCommand): Omit<SentCommand, "before"> {
  const { symbol, type, volume } = heldPosition(position) ?? {};
  return {
    action,
    ...(level && { level }),
    account: position.connectionId,
    ticket: position.ticket,
    symbol: symbol ?? "",
    side: type ?? "",
    size: size ?? volume ?? 0,
  };
}

/** The row or line that was pressed may be a moment behind the list, and its broker would only complain. */
export function hasGone(position: PositionId): boolean {
  const { positions, now } = accountNewsNow();
  return isCurrent(positions.get(position.connectionId)?.toldAt, now) && !heldPosition(position);
}

/** At which it would close now, as its own account tells; undefined while that is silent. */
export const closingPriceOf = (position: PositionId): number | undefined => {
  const { positions, now } = accountNewsNow();
  const isTold = isCurrent(positions.get(position.connectionId)?.toldAt, now);
  return (isTold && heldPosition(position)?.currentPrice) || undefined;
};

const heldPosition = ({ connectionId, ticket }: PositionId): MtPosition | undefined =>
  accountNewsNow()
    .positions.get(connectionId)
    ?.rows.find((row) => row.ticket === ticket);

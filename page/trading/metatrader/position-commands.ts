import { changeMtPosition } from "../../state/accounts/account-news";
import { refreshBridgeData } from "../../state/accounts/bridge-data";
import { ticketKey } from "../../state/accounts/mt-position";
import { targetById } from "./command-target";
import {
  closeMtPartial,
  closeMtPosition,
  isDone,
  isUnclear,
  type MtClose,
  type MtCommandOutcome,
  modifyMtPosition,
  newPositionCommandId,
} from "./mt-commands";
import { lockPosition, markPartClosed, type PositionAction } from "./position-locks";

export interface PositionId {
  connectionId: string;
  ticket: string;
}

/**
 * What table and chart do to an open position. Each command locks the position on every panel, and what it did stands
 * in the one list before the lock opens. Callers hold `whileFree` from the press on.
 */
export const closePosition = (position: PositionId): Promise<MtCommandOutcome> =>
  command(position, "close", closeMtPosition, (outcome) => isDone(outcome) && change(position, null));

/** `before`: the lots that the list showed when a part of them was to be closed. */
export const closePositionPart = (
  position: PositionId,
  volume: number,
  before: number | null,
): Promise<MtCommandOutcome> =>
  command(
    position,
    "modify",
    (target) => closeMtPartial({ ...target, volume }),
    (outcome) => (isDone(outcome) || isUnclear(outcome)) && markPartClosed(keyOf(position), before),
  );

export const movePositionLevel = (position: PositionId, level: "sl" | "tp", price: number): Promise<MtCommandOutcome> =>
  command(
    position,
    "modify",
    (target) => modifyMtPosition({ ...target, [level]: price }),
    // The money reported for the old level says nothing about the new one.
    (outcome) => isDone(outcome) && change(position, { [level]: price, [`${level}Profit`]: null }),
  );

const keyOf = ({ connectionId, ticket }: PositionId) => ticketKey(connectionId, ticket);
const change = ({ connectionId, ticket }: PositionId, to: Parameters<typeof changeMtPosition>[2]) =>
  changeMtPosition(connectionId, ticket, to);

async function command(
  position: PositionId,
  action: PositionAction,
  send: (target: MtClose) => Promise<MtCommandOutcome>,
  settle: (outcome: MtCommandOutcome) => unknown,
): Promise<MtCommandOutcome> {
  const { connectionId, ticket } = position;
  lockPosition(keyOf(position), action);
  try {
    const outcome = await send({ conn: targetById(connectionId), ticket, commandId: newPositionCommandId() });
    settle(outcome);
    return outcome;
  } finally {
    lockPosition(keyOf(position), null);
    refreshBridgeData();
  }
}

import type { MtPosition } from "../../../state/accounts/mt-position";
import type { CommandAction, CommandPlace } from "../../commands/running-commands";

/** A command as it was sent, with the data that is needed to find its result in the account. */
export interface SentCommand {
  account: string;
  action: CommandAction;
  symbol: string;
  /** The side of the order or of the position: "buy" or "sell". */
  side: string;
  /** In lots: the size of the order, of the part to close, or of the position. */
  size: number;
  ticket?: string;
  /** The entry price of the position. Only set on MetaTrader 4, where `hasRest` needs it. */
  openPrice?: number | null | undefined;
  /** The new price of a stop or target. Only set for the action "modify". */
  level?: { kind: "sl" | "tp"; price: number };
  /**
   * The lots of each position before the command, by ticket. Null if they are unknown. Also null if another command has
   * changed the same positions, because their later lots don't show which command changed them.
   */
  before: Readonly<Record<string, number>> | null;
}

/**
 * What was found out later about a command whose outcome was unclear. `filled` is in lots. Null if the outcome doesn't
 * matter any more, because the position is gone.
 */
export type Learned = { ran: boolean } | { filled: number } | null;

/** The part of a command's record that `foundIn` needs. */
export interface Traced {
  sent: SentCommand;
  /**
   * How many equal orders (same symbol, side and size) have opened a position that `sent.before` doesn't contain. These
   * positions look new, too, so this command counts as carried out only if more than `others` new ones appear.
   */
  others: number;
  /**
   * The total lots of the orders for the same symbol and side, but with other sizes, whose results `sent.before` doesn't
   * contain. On a netting account, these orders can change the position by exactly the lots of `sent`.
   */
  otherLots?: number | undefined;
  /** True if the command was carried out only in part. Only the account's positions show how much was done. */
  isPartly?: boolean | undefined;
}

/**
 * Returns what the account's positions say about a command. Undefined if they say nothing yet. Null if the command was
 * to change a position or close a part of it, but the position is gone: the outcome then doesn't matter any more.
 *
 * Only an exact match proves that a command was carried out: a position that is new or larger by exactly the order's
 * lots, a position that is gone after its close or smaller by exactly the closed lots, or the stop or target at the new
 * price. Otherwise the outcome stays unclear, and the user is asked to check.
 */
export function foundIn(
  rows: readonly MtPosition[],
  { sent, others, otherLots = 0, isPartly }: Traced,
): Learned | undefined {
  const { action, ticket, level, size } = sent;
  const position = rows.find((row) => row.ticket === ticket);
  if (ticket !== undefined && !position) {
    if (action !== "close" || isPartly) return null;
    return hasRest(sent, rows) ? undefined : { ran: true };
  }
  const lots = changedLots(sent, rows);
  if (isPartly) {
    const filled = others === 0 && lots.find((each) => each > 0 && each < size);
    return filled ? { filled } : undefined;
  }
  const added = lots.reduce((sum, each) => sum + Math.max(0, each), 0);
  const hasRun = level
    ? position?.[level.kind] === level.price
    : lots.filter((each) => each === size).length > others && added > size + otherLots - LEAST_LOTS;
  return hasRun ? { ran: true } : undefined;
}

/** Smaller than any broker's smallest lot step, but larger than rounding errors. */
const LEAST_LOTS = 1e-6;

/**
 * Returns true if a part of the position was closed on MetaTrader 4. The position's ticket is then gone, but the rest is
 * open under a new ticket.
 */
const hasRest = ({ before, symbol, side, size, openPrice }: SentCommand, rows: readonly MtPosition[]): boolean =>
  rows.some((row) => {
    const isOfPosition = row.symbol === symbol && row.type === side && row.openPrice === openPrice;
    return isOfPosition && Number(row.volume) < size && !Object.hasOwn(before ?? {}, row.ticket ?? "");
  });

/** Returns by how many lots each position has changed: how much an order has added, or how much a close has removed. */
export function changedLots({ before, symbol, side, ticket }: SentCommand, rows: readonly MtPosition[]): number[] {
  if (!before) return [];
  const isOwn = (row: MtPosition) => (ticket ? row.ticket === ticket : row.symbol === symbol && row.type === side);
  const grown = (row: MtPosition) => (row.volume ?? 0) - (before[row.ticket ?? ""] ?? 0);
  return rows.filter(isOwn).map((row) => Number((ticket ? -grown(row) : grown(row)).toFixed(8)));
}

type Aim = Pick<SentCommand, "account" | "symbol" | "ticket">;

export const placeOf = ({ account, symbol, ticket }: Aim): CommandPlace =>
  ticket === undefined ? { account, symbol } : { account, ticket };

/**
 * While a command may still run, the user must confirm each further command for the same symbol or position. Returns
 * this symbol and position. The symbol is included even if the command is only for a position. Otherwise, the user
 * could send an order against a position that is being closed, and the order would open an unwanted position.
 */
export const placesInTheWay = (sent: Aim): CommandPlace[] => [
  placeOf(sent),
  ...(sent.ticket === undefined ? [] : [placeOf({ account: sent.account, symbol: sent.symbol })]),
];

/**
 * Returns true if the deal may be the command's result. Doesn't check whether the deal opened or closed a position,
 * because on a netting account, an order can do both.
 */
export function isDealOf({ action, symbol, side, size }: SentCommand, deal: Record<string, unknown>): boolean {
  const hasBought = (side === "buy") === (action === "order");
  return deal.symbol === symbol && deal.type === (hasBought ? 0 : 1) && Number(deal.volume) <= size;
}

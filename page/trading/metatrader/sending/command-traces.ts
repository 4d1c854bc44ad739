import type { MtPosition } from "../../../state/accounts/mt-position";
import type { CommandAction, CommandPlace } from "../../commands/running-commands";

/** A command as it was sent, with what must be remembered to find its traces on the account. */
export interface SentCommand {
  account: string;
  action: CommandAction;
  symbol: string;
  /** "buy" or "sell", of the order or of the position. */
  side: string;
  /** Lots: ordered, to be closed, or those of the position. */
  size: number;
  ticket?: string;
  /** Of a change: the new price. */
  level?: { kind: "sl" | "tp"; price: number };
  /** The account's lots by ticket, as they were; null when it hadn't told them, or others have changed them since. */
  before: Readonly<Record<string, number>> | null;
}

/** What was learned later. A part carries the lots that were done; null when the command has lost its object. */
export type Learned = { ran: boolean } | { filled: number } | null;

interface Traced {
  sent: SentCommand;
  /** How many equal orders were carried out whose positions weren't listed before this one: they are not its own. */
  others: number;
  /** It was carried out in part, and only the account knows how much. */
  isPartly?: boolean | undefined;
}

/**
 * What the account's positions tell of a command; undefined while they tell nothing. Only its own trace counts: a position
 * of exactly its lots, its own position changed by exactly as much, or its level. Whatever else happened to the symbol
 * leaves it unclear, and the trader is asked to look.
 */
export function foundIn(rows: readonly MtPosition[], { sent, others, isPartly }: Traced): Learned | undefined {
  const { action, ticket, level, size } = sent;
  const position = rows.find((row) => row.ticket === ticket);
  if (ticket !== undefined && !position) return action === "close" && !isPartly ? { ran: true } : null;
  const lots = changedLots(sent, rows);
  if (isPartly) {
    const filled = others === 0 && lots.find((each) => each > 0 && each < size);
    return filled ? { filled } : undefined;
  }
  const hasRun = level ? position?.[level.kind] === level.price : lots.filter((each) => each === size).length > others;
  return hasRun ? { ran: true } : undefined;
}

/** By how much each position has changed in the way of the command: grown by an order, shrunk by a close. */
function changedLots({ before, symbol, side, ticket }: SentCommand, rows: readonly MtPosition[]): number[] {
  if (!before) return [];
  const isOwn = (row: MtPosition) => (ticket ? row.ticket === ticket : row.symbol === symbol && row.type === side);
  const grown = (row: MtPosition) => (row.volume ?? 0) - (before[row.ticket ?? ""] ?? 0);
  return rows.filter(isOwn).map((row) => Number((ticket ? -grown(row) : grown(row)).toFixed(8)));
}

type Aim = Pick<SentCommand, "account" | "symbol" | "ticket">;

export const placeOf = ({ account, symbol, ticket }: Aim): CommandPlace =>
  ticket === undefined ? { account, symbol } : { account, ticket };

/** Where the command lies in the way while it may still run: a position that closes late turns a new order's sum around. */
export const placesInTheWay = (sent: Aim): CommandPlace[] => [
  placeOf(sent),
  ...(sent.ticket === undefined ? [] : [placeOf({ account: sent.account, symbol: sent.symbol })]),
];

/** Whether a deal may be what the command did. On an account that nets, an order may have closed what was held. */
export function isDealOf({ action, symbol, side, size }: SentCommand, deal: Record<string, unknown>): boolean {
  const hasBought = (side === "buy") === (action === "order");
  return deal.symbol === symbol && deal.type === (hasBought ? 0 : 1) && Number(deal.volume) <= size;
}

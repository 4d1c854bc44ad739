import { isCurrent } from "../../../state/accounts/account-figures";
import type { AccountNews } from "../../../state/accounts/account-news";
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
  /** The account's positions as they were, or the one that the command is for; null when it hadn't told them. */
  before: readonly HeldLots[] | null;
}

type Aim = Pick<SentCommand, "account" | "symbol" | "ticket">;

interface HeldLots {
  ticket: string;
  symbol: string | null;
  side: string | null;
  lots: number;
  /** A stop or a target of its own may close it. */
  hasExit?: boolean;
}

/** An old list says nothing: what was opened elsewhere since would pass for the trace of this command. */
export function positionsBefore({ positions, now }: AccountNews, { account, ticket }: Aim): readonly HeldLots[] | null {
  const known = positions.get(account);
  if (!known || !isCurrent(known.toldAt, now)) return null;
  return heldLots(ticket === undefined ? known.rows : known.rows.filter((row) => row.ticket === ticket));
}

const heldLots = (rows: readonly MtPosition[]): readonly HeldLots[] =>
  rows.flatMap(({ ticket, symbol, type, volume, sl, tp }) =>
    ticket === null ? [] : [{ ticket, symbol, side: type, lots: volume ?? 0, hasExit: Boolean(sl || tp) }],
  );

export const placeOf = ({ account, symbol, ticket }: Aim): CommandPlace =>
  ticket === undefined ? { account, symbol } : { account, ticket };

/** Where the command lies in the way while it may still run: a position that closes late turns a new order's sum around. */
export const placesInTheWay = (sent: Aim): CommandPlace[] => [
  placeOf(sent),
  ...(sent.ticket === undefined ? [] : [placeOf({ account: sent.account, symbol: sent.symbol })]),
];

export const isEqualOrder = (a: SentCommand, b: SentCommand): boolean =>
  a.action === "order" &&
  (["account", "action", "symbol", "side", "size"] as const).every((field) => a[field] === b[field]);

/**
 * Whether the account's positions show that the command was carried out; if not, it may still be. `others`: how many
 * orders of the same kind were carried out since, whose positions are not this one's.
 */
export function hasRun(sent: SentCommand, rows: readonly MtPosition[], others = 0): boolean {
  const { action, ticket, level } = sent;
  if (action === "modify")
    return Boolean(level && rows.find((row) => row.ticket === ticket)?.[level.kind] === level.price);
  return isListed(sent, heldLots(rows), others);
}

/** Whether an order against the held position has taken its lots from it. Soon after the order: later others may have. */
export const hasNetted = (sent: SentCommand, rows: readonly MtPosition[], others = 0): boolean =>
  sent.action === "order" && timesIn(netted(sent, heldLots(rows)), sent.size, false) === others + 1;

/** Whether these know of the order's own position, or of what a close took away. */
export function isListed(sent: SentCommand, held: readonly HeldLots[], others: number): boolean {
  if (sent.ticket === undefined)
    return sum(added(sent, held).map(({ lots, isNew }) => timesIn(lots, sent.size, isNew))) > others;
  const left = held.find(({ ticket }) => ticket === sent.ticket);
  if (!left) return true;
  const lots = lotsBefore(sent, sent.ticket);
  return sent.action === "part" && lots !== undefined && left.lots < lots - sent.size + 1e-9;
}

/** The lots that the account has more of than before the order, or fewer of the position than before its close. */
export function changedLots(sent: SentCommand, rows: readonly MtPosition[]): number {
  const lots =
    sent.ticket === undefined
      ? netted(sent, heldLots(rows)) || sum(added(sent, heldLots(rows)).map((each) => each.lots))
      : (lotsBefore(sent, sent.ticket) ?? 0) - (rows.find(({ ticket }) => ticket === sent.ticket)?.volume ?? 0);
  return Number(lots.toFixed(8));
}

/**
 * Whether a deal may be what the order did. On an account that nets, an order against the position that is held closes
 * as much of it.
 */
export function isDealOf({ symbol, side, size, before }: SentCommand, deal: Record<string, unknown>): boolean {
  const meetsOpposite = !before || before.some((held) => held.symbol === symbol && held.side !== side);
  return (
    deal.symbol === symbol &&
    deal.type === (side === "buy" ? 0 : 1) &&
    (deal.entry === 0 || meetsOpposite) &&
    Number(deal.volume) <= size
  );
}

/** As if the position had had so much less before. */
export const withFewerLots = (sent: SentCommand, lots: number): SentCommand => ({
  ...sent,
  before:
    sent.before?.map((held) => (held.ticket === sent.ticket ? { ...held, lots: held.lots - lots } : held)) ?? null,
});

/** Whether both change the lots of one symbol: on an account that nets, these then tell of neither. */
export const meetsOther = (sent: SentCommand, other: SentCommand): boolean =>
  other.account === sent.account &&
  other.symbol === sent.symbol &&
  other.action !== "modify" &&
  !isEqualOrder(other, sent) &&
  (other.ticket === undefined || other.ticket !== sent.ticket);

/** What the lots tell of a command beside others: nothing, unless the account holds two positions of one symbol. */
export const besideOthers = (sent: SentCommand, rows: readonly MtPosition[]): SentCommand =>
  hasTwoOfOne(heldLots(rows)) || hasTwoOfOne(sent.before ?? []) ? sent : { ...sent, before: null };

const lotsBefore = ({ before }: SentCommand, ticket: string | null | undefined) =>
  before?.find((held) => held.ticket === ticket)?.lots;

function added(sent: SentCommand, held: readonly HeldLots[]) {
  if (!sent.before) return [];
  return held
    .filter(({ symbol, side }) => symbol === sent.symbol && side === sent.side)
    .map(({ ticket, lots }) => {
      const last = lotsBefore(sent, ticket);
      return { lots: lots - (last ?? 0), isNew: last === undefined };
    })
    .filter(({ lots }) => lots > 0);
}

/**
 * The lots of an order against the held position, on an account that nets: that has lost them, or was turned round. Who
 * holds two positions of one symbol doesn't net, and where one is gone that had a stop, the order may not have been it.
 */
function netted({ before, symbol, side }: SentCommand, held: readonly HeldLots[]): number {
  if (!before || hasTwoOfOne(before) || hasTwoOfOne(held)) return 0;
  const met = before.find((each) => each.symbol === symbol);
  if (!met || met.side === side) return 0;
  const now = held.find((each) => each.symbol === symbol);
  if (!now) return met.hasExit ? 0 : met.lots;
  if (now.side === side) return met.lots + now.lots;
  return now.ticket === met.ticket ? Math.max(0, met.lots - now.lots) : 0;
}

const hasTwoOfOne = (held: readonly HeldLots[]) => new Set(held.map(({ symbol }) => symbol)).size < held.length;

/** An account that nets adds the lots of each order to the position that it has. */
function timesIn(lots: number, size: number, isNew: boolean): number {
  const times = Math.round(lots / size);
  return Math.abs(lots / size - times) > 1e-6 || (isNew && times > 1) ? 0 : times;
}

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

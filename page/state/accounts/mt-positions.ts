import { textOrNull } from "../numbers";
import { type BridgeDataConnection, idOfBridgeData } from "../server/bridge-routes";
import { LIST_LAG_MS } from "../server/list-lag";
import { isCurrent, isPushHeld, isServed } from "./account-figures";
import { type MoveValues, withShownMoves } from "./move-values";
import { type MtPosition, normalizeBridgePosition } from "./mt-position";

/** The open positions of one account. All times are `steadyNow` times. */
export interface AccountPositions {
  rows: readonly MtPosition[];
  /**
   * When the account last sent its list of positions. If that is too long ago (see `isCurrent`), the positions are
   * unknown, so empty `rows` don't mean that the account has none.
   */
  receivedAt: number | undefined;
  pushedAt: number | undefined;
  /**
   * By ticket: what the user's own commands have changed. The server and the bridge program may still list the old
   * state for some seconds.
   */
  changes: ReadonlyMap<string, PositionChange>;
  /** By symbol: what one lot gains or loses if the price moves by 1.0, calculated from the account's own trades. */
  moveValues: MoveValues;
  broker: string | null;
  currency: string | null;
}

interface PositionChange {
  at: number;
  /** The changed fields. Null if the position was closed. */
  to: Partial<MtPosition> | null;
}

/** By connection id, in the order in which the accounts first appeared. Each change creates a new map. */
export type PositionsByAccount = ReadonlyMap<string, AccountPositions>;

const UNHEARD: AccountPositions = {
  rows: [],
  receivedAt: undefined,
  pushedAt: undefined,
  changes: new Map(),
  moveValues: new Map(),
  broker: null,
  currency: null,
};

/** For this long, the result of the user's own command is shown, even if the server's list doesn't contain it yet. */
export const COMMAND_SHOWN_MS = 15_000;

/**
 * Returns the positions after a successful answer of the server. Accounts for which the local bridge program has just
 * pushed newer data keep that data.
 */
export function withPolledPositions(
  known: PositionsByAccount,
  polled: readonly BridgeDataConnection[],
  now: number,
): PositionsByAccount {
  const next = new Map<string, AccountPositions>();
  // If an account is missing in the answer, keep its last `receivedAt`, so that its positions soon count as outdated.
  for (const [id, account] of known) next.set(id, dropOutdatedRows(account, now));
  for (const entry of polled) {
    const id = idOfBridgeData(entry);
    if (!id) continue;
    const last = next.get(id) ?? UNHEARD;
    const broker = textOrNull(entry.broker) ?? last.broker;
    const currency = textOrNull(entry.account?.currency) ?? textOrNull(entry.currency) ?? last.currency;
    const account = { ...last, broker, currency };
    if (isPushHeld(last.pushedAt, now)) {
      const listed = withList(id, account, entry.positions, now, now).rows;
      next.set(id, { ...account, rows: withLevelProfits(last.rows, listed) });
    } else {
      const told = withList(id, account, entry.positions, now, isServed(entry) ? now : last.receivedAt);
      next.set(id, withOwnChanges(told, now, COMMAND_SHOWN_MS));
    }
  }
  return next;
}

export function withPushedPositions(
  known: PositionsByAccount,
  id: string,
  positions: unknown,
  now: number,
  currency: string | null,
): PositionsByAccount {
  const last = known.get(id) ?? UNHEARD;
  const account = { ...last, currency: last.currency ?? currency, pushedAt: now };
  // The bridge program may leave out the list if the account has no positions.
  const pushed = withList(id, account, positions ?? [], now, now);
  const rows = withLevelProfits(pushed.rows, last.rows);
  // MetaTrader may confirm a command before its own list of positions shows the result.
  return new Map(known).set(id, withOwnChanges({ ...pushed, rows }, now, LIST_LAG_MS));
}

/** Shows the results of the user's own commands for `shownMs`, or until the account's new list contains them. */
function withOwnChanges(account: AccountPositions, now: number, shownMs: number): AccountPositions {
  const { rows } = account;
  const changes = new Map(
    [...account.changes].filter(([ticket, { at, to }]) => now - at < shownMs && !(to && hasLevels(rows, ticket, to))),
  );
  return { ...account, changes, rows: changed(rows, changes) };
}

/**
 * Copies the profits at the stop and target from `others` to the same positions in `rows`, unless the stop, the target
 * or the size has changed. Only the server is sure to send these profits, so the bridge program's newer rows may lack
 * them.
 */
function withLevelProfits(rows: readonly MtPosition[], others: readonly MtPosition[]): readonly MtPosition[] {
  const known = new Map(others.map((row) => [row.ticket, row]));
  return rows.map((row) => {
    const other = row.ticket === null ? undefined : known.get(row.ticket);
    if (!other || other.volume !== row.volume) return row;
    return {
      ...row,
      slProfit: (other.sl === row.sl ? other.slProfit : null) ?? row.slProfit,
      tpProfit: (other.tp === row.tp ? other.tpProfit : null) ?? row.tpProfit,
    };
  });
}

/**
 * Returns the positions with the result of the user's own command, so that it is shown before any source confirms it.
 * If `to` is null, the position was closed.
 */
export function withChangedPosition(
  known: PositionsByAccount,
  id: string,
  ticket: string,
  to: Partial<MtPosition> | null,
  now: number,
): PositionsByAccount {
  const account = known.get(id);
  if (!account) return known;
  const changes = new Map(account.changes).set(ticket, {
    at: now,
    to: to && { ...account.changes.get(ticket)?.to, ...to },
  });
  return new Map(known).set(id, { ...account, changes, rows: changed(account.rows, changes) });
}

/**
 * Returns true if the account's new list already contains the position with the user's new stop and target. The page
 * then shows this row instead of the one that the page changed itself (see `changes`), because only the new row can
 * contain the profits at the new levels.
 */
const hasLevels = (rows: readonly MtPosition[], ticket: string, { sl, tp }: Partial<MtPosition>): boolean =>
  rows.some((row) => row.ticket === ticket && (sl ?? row.sl) === row.sl && (tp ?? row.tp) === row.tp);

const changed = (rows: readonly MtPosition[], changes: AccountPositions["changes"]): readonly MtPosition[] =>
  changes.size === 0
    ? rows
    : rows.flatMap((row) => {
        const change = row.ticket === null ? undefined : changes.get(row.ticket);
        if (!change) return row;
        return change.to ? { ...row, ...change.to } : [];
      });

/**
 * Returns the account with its new list of positions. If the answer contains no list, the last one stays: the account
 * may still have positions.
 */
function withList(
  id: string,
  account: AccountPositions,
  positions: unknown,
  now: number,
  receivedAt: number | undefined,
): AccountPositions {
  if (!Array.isArray(positions)) return dropOutdatedRows(account, now);
  const { broker, currency } = account;
  const rows = positions.map((raw) => normalizeBridgePosition(raw, id, broker, currency));
  return { ...account, rows, receivedAt, moveValues: withShownMoves(account.moveValues, rows) };
}

/** Returns the account without its positions if these are outdated. Otherwise returns the account unchanged. */
const dropOutdatedRows = (account: AccountPositions, now: number): AccountPositions =>
  isCurrent(account.receivedAt, now) ? account : { ...account, rows: [] };

import { textOrNull } from "../numbers";
import { type BridgeDataConnection, idOfBridgeData } from "../server/bridge-routes";
import { isCurrent, isPushHeld, isServed } from "./account-figures";
import { type MoveValues, withShownMoves } from "./move-values";
import { type MtPosition, normalizeBridgePosition } from "./mt-position";

/** The open positions of one account. All times are `steadyNow` times. */
export interface AccountPositions {
  rows: readonly MtPosition[];
  /**
   * When the account last sent its list of positions. Empty `rows` mean that there are no positions only while
   * `isCurrent` is true for this time. Otherwise, the positions are unknown.
   */
  receivedAt: number | undefined;
  pushedAt: number | undefined;
  /** By ticket: what the user's own commands have changed. The server may still list the old state for some seconds. */
  changes: ReadonlyMap<string, PositionChange>;
  /** What a price move is worth for each symbol, calculated from the account's own trades. */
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

/** After this time, the server's list counts again, whether or not it contains the result of a command. */
export const COMMAND_SHOWN_MS = 15_000;

/**
 * Takes over the positions from a successful answer of the server. Accounts for which the local bridge program has just
 * pushed data keep that data.
 */
export function withPolledPositions(
  known: PositionsByAccount,
  polled: readonly BridgeDataConnection[],
  now: number,
): PositionsByAccount {
  const next = new Map<string, AccountPositions>();
  // If the answer doesn't contain an account, its positions are no longer known, so its `receivedAt` stays unchanged.
  for (const [id, account] of known) next.set(id, dropOutdatedRows(account, now));
  for (const entry of polled) {
    const id = idOfBridgeData(entry);
    if (!id) continue;
    const last = next.get(id) ?? UNHEARD;
    const broker = textOrNull(entry.broker) ?? last.broker;
    const currency = textOrNull(entry.account?.currency) ?? textOrNull(entry.currency) ?? last.currency;
    const account = { ...last, broker, currency };
    if (isPushHeld(last.pushedAt, now)) next.set(id, account);
    else {
      const told = withList(id, account, entry.positions, now, isServed(entry) ? now : last.receivedAt);
      const changes = new Map(
        [...last.changes].filter(
          ([ticket, { at, to }]) => now - at < COMMAND_SHOWN_MS && !(to && hasLevels(told.rows, ticket, to)),
        ),
      );
      next.set(id, { ...told, changes, rows: changed(told.rows, changes) });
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
  const account = { ...last, currency: last.currency ?? currency, pushedAt: now, changes: new Map() };
  return new Map(known).set(id, withList(id, account, positions, now, now));
}

/** Shows the result of the user's own command immediately, before any source has confirmed it. */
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

/** Returns true if the server's list has the new stop and target. Its profits at these levels are then right, too. */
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

/** Keeps the last list if `positions` isn't a list, because that doesn't mean that the account has no positions. */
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

/** Removes the rows if the last list is outdated. Before that, empty `rows` would mean that there are no positions. */
const dropOutdatedRows = (account: AccountPositions, now: number): AccountPositions =>
  isCurrent(account.receivedAt, now) ? account : { ...account, rows: [] };

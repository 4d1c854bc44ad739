import { textOrNull } from "../numbers";
import { type BridgeDataConnection, idOfBridgeData } from "../server/bridge-routes";
import { isCurrent, isPushHeld, isServed } from "./account-figures";
import { type MoveValues, withShownMoves } from "./move-values";
import { type MtPosition, normalizeBridgePosition } from "./mt-position";

/** The open positions of one account. All times are of `steadyNow`. */
export interface AccountPositions {
  rows: readonly MtPosition[];
  /**
   * When the account itself last listed its positions. No rows mean that there are none only while `isCurrent` holds
   * for it; else nobody knows.
   */
  toldAt: number | undefined;
  pushedAt: number | undefined;
  /** By ticket: what commands of the user's own did. The server may list the position as it was for a while. */
  changes: ReadonlyMap<string, PositionChange>;
  /** As its own trades have shown them. */
  moveValues: MoveValues;
  broker: string | null;
  currency: string | null;
}

interface PositionChange {
  at: number;
  /** Null for closed. */
  to: Partial<MtPosition> | null;
}

/** By connection id, in the order in which the accounts were first heard of. Replaced, never changed. */
export type PositionsByAccount = ReadonlyMap<string, AccountPositions>;

const UNHEARD: AccountPositions = {
  rows: [],
  toldAt: undefined,
  pushedAt: undefined,
  changes: new Map(),
  moveValues: new Map(),
  broker: null,
  currency: null,
};

/** By then every source has shown what a command did, or its old list is right again. */
export const COMMAND_SHOWN_MS = 15_000;

/** After a good answer of the server. What the bridge of this computer has just pushed stays. */
export function withPolledPositions(
  known: PositionsByAccount,
  polled: readonly BridgeDataConnection[],
  now: number,
): PositionsByAccount {
  const next = new Map<string, AccountPositions>();
  // Of an account that the answer leaves out nobody knows any more what it holds: its `toldAt` stands still.
  for (const [id, account] of known) next.set(id, withoutWord(account, now));
  for (const entry of polled) {
    const id = idOfBridgeData(entry);
    if (!id) continue;
    const last = next.get(id) ?? UNHEARD;
    const broker = textOrNull(entry.broker) ?? last.broker;
    const currency = textOrNull(entry.account?.currency) ?? textOrNull(entry.currency) ?? last.currency;
    const account = { ...last, broker, currency };
    if (isPushHeld(last.pushedAt, now)) next.set(id, account);
    else {
      const told = withList(id, account, entry.positions, now, isServed(entry) ? now : last.toldAt);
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

/** At once after a command of the user's own. */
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

/** The list knows of the change, and the money at the new level with it. */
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

/** What is no list isn't the account's word that it has none. */
function withList(
  id: string,
  account: AccountPositions,
  positions: unknown,
  now: number,
  toldAt: number | undefined,
): AccountPositions {
  if (!Array.isArray(positions)) return withoutWord(account, now);
  const { broker, currency } = account;
  const rows = positions.map((raw) => normalizeBridgePosition(raw, id, broker, currency));
  return { ...account, rows, toldAt, moveValues: withShownMoves(account.moveValues, rows) };
}

/** The last list holds for its time. Without its rows, it would say until then that the account has none. */
const withoutWord = (account: AccountPositions, now: number): AccountPositions =>
  isCurrent(account.toldAt, now) ? account : { ...account, rows: [] };

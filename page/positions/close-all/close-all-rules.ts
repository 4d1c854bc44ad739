import type { MtPosition } from "../../state/accounts/mt-position";
import type { Connection } from "../../state/types";
import type { CommandResult } from "../../trading/commands/outcome";

/** An open position that can be closed, because its ticket is known. */
export type CloseAllPosition = MtPosition & { ticket: string };

/** The outcome for one position. "gone" means that something else had already closed the position. */
export interface ClosedPosition {
  position: Pick<CloseAllPosition, "connectionId" | "ticket" | "symbol">;
  /** The account's name, stored because the account may be removed from the terminal before the message is shown. */
  account: string;
  result: CommandResult | "gone";
  /** Why the position wasn't closed, or why the outcome is unclear. */
  message: string;
  isRelayed: boolean;
}

export const closable = (rows: readonly MtPosition[]): CloseAllPosition[] =>
  rows.flatMap((row) => (row.ticket === null ? [] : [{ ...row, ticket: row.ticket }]));

/** Separates the positions that can be closed (`tradeable`) from those whose account isn't in `connections`. */
export function splitTradeablePositions(
  positions: readonly CloseAllPosition[],
  connections: readonly Pick<Connection, "id">[],
): { tradeable: CloseAllPosition[]; blockedRemote: CloseAllPosition[] } {
  const listed = new Set(connections.map(({ id }) => id));
  return {
    tradeable: positions.filter(({ connectionId }) => listed.has(connectionId)),
    blockedRemote: positions.filter(({ connectionId }) => !listed.has(connectionId)),
  };
}

/** Returns a text for each account and message, such as "EURUSD, 2 × XAUUSD · Nordwind: Markt geschlossen". */
export function namedTogether(closed: readonly Pick<ClosedPosition, "position" | "account" | "message">[]): string[] {
  const groups = new Map<string, { symbols: Map<string, number>; account: string; message: string }>();
  for (const { position, account, message } of closed) {
    const { connectionId, symbol, ticket } = position;
    const key = JSON.stringify([connectionId, message]);
    const group = groups.get(key) ?? { symbols: new Map(), account, message };
    const name = symbol || ticket;
    group.symbols.set(name, (group.symbols.get(name) ?? 0) + 1);
    groups.set(key, group);
  }
  return [...groups.values()].map(({ symbols, account, message }) => {
    const names = [...symbols].map(([name, count]) => (count > 1 ? `${count}\u00a0×\u00a0${name}` : name));
    return `${names.join(", ")} · ${account}${message && `: ${message}`}`;
  });
}

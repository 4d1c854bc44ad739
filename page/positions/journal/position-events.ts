import type { MtPosition } from "../../state/accounts/mt-position";
import type { CryptoPositionsReply } from "../../state/server/crypto-types";
import { allPositions } from "../../trading/crypto/positions/position-figures";

export type JournalSide = "long" | "short" | "unbekannt";

/** An event for the journal: a position was opened or closed. */
export interface JournalPositionEvent {
  quelle: "mt4" | "mt5" | "bitget-futures";
  /** The connection id of a MetaTrader account, or the name of an exchange. */
  kontoId: string;
  symbol: string;
  seite: JournalSide;
  ereignis: "offen" | "geschlossen";
  positionKey: string;
}

/** An account's open positions, by position key. */
export type HeldPositions = ReadonlyMap<string, Pick<JournalPositionEvent, "symbol" | "seite">>;

export function normaliseJournalSide(value: unknown): JournalSide {
  const side = String(value).toLowerCase();
  if (side === "buy" || side === "long") return "long";
  return side === "sell" || side === "short" ? "short" : "unbekannt";
}

/** Returns the positions by ticket. A position without a ticket gets a key that consists of its data. */
export const heldOnMetaTrader = (rows: readonly MtPosition[]): HeldPositions =>
  new Map(
    rows.map(({ ticket, symbol, type, openPrice, volume }) => [
      ticket ?? [symbol, type, openPrice, volume].join("|"),
      { symbol: symbol ?? "", seite: normaliseJournalSide(type) },
    ]),
  );

/** Returns null if the exchange's answer has no list of positions. */
export function heldOnExchange(reply: CryptoPositionsReply | null): HeldPositions | null {
  const positions = allPositions(reply);
  if (!Array.isArray(positions)) return null;
  return new Map(
    positions.map(({ symbol, holdSide, cTime }) => [
      [symbol, holdSide, cTime ?? ""].join("|"),
      { symbol, seite: normaliseJournalSide(holdSide) },
    ]),
  );
}

/** Compares two lists. Returns the opened positions, then the closed ones. Skips positions without a symbol. */
export function positionEvents(
  { quelle, kontoId }: Pick<JournalPositionEvent, "quelle" | "kontoId">,
  last: HeldPositions,
  now: HeldPositions,
): JournalPositionEvent[] {
  const missingIn = (others: HeldPositions, held: HeldPositions, ereignis: JournalPositionEvent["ereignis"]) =>
    [...held].flatMap(([positionKey, { symbol, seite }]) =>
      others.has(positionKey) || !symbol ? [] : [{ quelle, kontoId, symbol, seite, ereignis, positionKey }],
    );
  return [...missingIn(last, now, "offen"), ...missingIn(now, last, "geschlossen")];
}

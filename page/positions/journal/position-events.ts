import type { MtPosition } from "../../state/accounts/mt-position";
import type { CryptoPositionsReply } from "../../state/server/crypto-types";
import { allPositions } from "../../trading/crypto/positions/position-figures";

export type JournalSide = "long" | "short" | "unbekannt";

/** A position that was opened or closed. */
export interface JournalPositionEvent {
  quelle: "mt4" | "mt5" | "bitget-futures";
  /** The MetaTrader connection or the exchange. */
  kontoId: string;
  symbol: string;
  seite: JournalSide;
  ereignis: "offen" | "geschlossen";
  positionKey: string;
}

/** The open positions of one account by their keys. */
export type HeldPositions = ReadonlyMap<string, Pick<JournalPositionEvent, "symbol" | "seite">>;

export function normaliseJournalSide(value: unknown): JournalSide {
  const side = String(value).toLowerCase();
  if (side === "buy" || side === "long") return "long";
  return side === "sell" || side === "short" ? "short" : "unbekannt";
}

/** Without a ticket a position is told by what it is. */
export const heldOnMetaTrader = (rows: readonly MtPosition[]): HeldPositions =>
  new Map(
    rows.map(({ ticket, symbol, type, openPrice, volume }) => [
      ticket ?? [symbol, type, openPrice, volume].join("|"),
      { symbol: symbol ?? "", seite: normaliseJournalSide(type) },
    ]),
  );

/** Null when the exchange hasn't said what is open. */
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

/** Opened ones first; a position whose symbol nobody named can't be photographed. */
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

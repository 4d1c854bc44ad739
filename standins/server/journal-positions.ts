import type { Deal } from "../bridge/ledger";
import { roundTo } from "../bridge/symbols";

export interface JournalPosition {
  schluessel: string;
  instrument: string;
  richtung: "long" | "short";
  eroeffnetMs: number;
  geschlossenMs: number | null;
  ergebnis: { betrag: number; waehrung: string } | null;
  kontoId: string;
  quelle: string;
}

interface Account {
  kontoId: string;
  quelle: string;
  waehrung: string;
}

/**
 * Builds the journal's positions from deals. Each opening deal creates a position. A closing deal is assigned to the
 * oldest open position of the same size, or otherwise to the oldest larger one.
 */
export function positionsOf(deals: readonly Deal[], { kontoId, quelle, waehrung }: Account): JournalPosition[] {
  const open: { position: JournalPosition; type: number; left: number; fees: number }[] = [];
  const positions: JournalPosition[] = [];
  for (const deal of [...deals].sort((a, b) => a.time - b.time || a.ticket - b.ticket)) {
    const { ticket, time, symbol, type, entry, volume, profit, commission, swap, fee } = deal;
    // Skip deposits and withdrawals, which are also recorded as deals.
    if (type !== 0 && type !== 1) continue;
    const position: JournalPosition = {
      schluessel: `${quelle}:${kontoId}:${ticket}`,
      instrument: symbol,
      richtung: type === 0 ? "long" : "short",
      eroeffnetMs: time * 1000,
      geschlossenMs: null,
      ergebnis: null,
      kontoId,
      quelle,
    };
    // MetaTrader 4 has only one record for a whole trade.
    if (quelle === "mt4") {
      const betrag = roundTo(profit + commission + swap + fee, 2);
      positions.push({ ...position, geschlossenMs: time * 1000, ergebnis: { betrag, waehrung } });
      continue;
    }
    if (entry === 0) {
      positions.push(position);
      open.push({ position, type, left: volume, fees: commission + fee });
      continue;
    }
    const closes = (one: (typeof open)[number]) => one.position.instrument === symbol && one.type !== type;
    const found =
      open.find((one) => closes(one) && one.left === volume) ?? open.find((one) => closes(one) && one.left > volume);
    if (!found) continue;
    const earned = (found.position.ergebnis?.betrag ?? found.fees) + profit + commission + swap + fee;
    found.position.ergebnis = { betrag: roundTo(earned, 2), waehrung };
    found.left = roundTo(found.left - volume, 8);
    if (found.left > 0) continue;
    found.position.geschlossenMs = time * 1000;
    open.splice(open.indexOf(found), 1);
  }
  return positions;
}

/** Returns the key figures of closed positions, with one record for each currency. */
export function keyFigures(closed: readonly JournalPosition[]): Record<string, unknown>[] {
  const results = new Map<string, number[]>();
  for (const { ergebnis } of [...closed].sort((a, b) => Number(a.geschlossenMs) - Number(b.geschlossenMs)))
    if (ergebnis) results.set(ergebnis.waehrung, [...(results.get(ergebnis.waehrung) ?? []), ergebnis.betrag]);
  return [...results].map(([waehrung, amounts]) => {
    const won = amounts.filter((amount) => amount > 0);
    const lost = -sum(amounts.filter((amount) => amount < 0));
    let total = 0;
    let highest = 0;
    let maxDrawdown = 0;
    for (const amount of amounts) {
      total += amount;
      highest = Math.max(highest, total);
      maxDrawdown = Math.max(maxDrawdown, highest - total);
    }
    return {
      waehrung,
      summe: String(roundTo(total, 2)),
      trefferquote: (won.length / amounts.length) * 100,
      profitFaktor: lost > 0 ? roundTo(sum(won) / lost, 2) : null,
      maxDrawdown: String(roundTo(maxDrawdown, 2)),
    };
  });
}

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

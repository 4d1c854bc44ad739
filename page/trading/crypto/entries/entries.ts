import type { CryptoEntriesAnswer, CryptoPosition, Einstieg, EntriesOfSide } from "../../../state/server/crypto-types";

/** The size of one pair's position on each side; 0 where there is none. */
export type SideSizes = Record<"long" | "short", number>;

/** Amounts up to it count as nothing. */
const TRANCHE_EPSILON = 1e-9;

/**
 * The entries that are still in a position of this size. The server's history is a little behind: what was closed since
 * goes off the newest entries.
 */
export function trimEinstiegeToPosition(entries: readonly Einstieg[], size: number): readonly Einstieg[] {
  if (!(size > TRANCHE_EPSILON) || !Number.isFinite(size)) return [];
  let excess = sumOf(entries) - size;
  if (excess <= TRANCHE_EPSILON) return entries;
  const kept = [...entries];
  for (let newest = kept.pop(); newest; newest = kept.pop()) {
    if (newest.menge > excess + TRANCHE_EPSILON) {
      kept.push(cutTo(newest, newest.menge - excess));
      break;
    }
    excess -= newest.menge;
  }
  return kept;
}

/** The server's answer, brought to the sizes that the positions have now. */
export function entriesNow({ seiten }: CryptoEntriesAnswer, sizes: SideSizes): CryptoEntriesAnswer {
  return { seiten: seiten.map((side) => sideNow(side, sizes[side.seite])) };
}

function sideNow(side: EntriesOfSide, size: number): EntriesOfSide {
  const einstiege = [...trimEinstiegeToPosition(side.einstiege, size)];
  const gap = Math.min(side.unerklaert, size - sumOf(einstiege));
  return { ...side, einstiege, unerklaert: gap > TRANCHE_EPSILON ? gap : 0, positionsGroesse: size };
}

export function sideSizes(positions: readonly CryptoPosition[], symbol: string): SideSizes {
  const sizes: SideSizes = { long: 0, short: 0 };
  for (const position of positions)
    if (position.symbol === symbol && Number.isFinite(position.size)) sizes[position.holdSide] += position.size;
  return sizes;
}

const sumOf = (entries: readonly Einstieg[]) => entries.reduce((sum, { menge }) => sum + menge, 0);

const cutTo = (entry: Einstieg, menge: number): Einstieg => ({
  ...entry,
  menge,
  gebuehr: entry.gebuehr === null ? null : entry.gebuehr * (menge / entry.menge),
  angeschnitten: true,
});

import type { CryptoEntriesAnswer, CryptoPosition, Einstieg, EntriesOfSide } from "../../../state/server/crypto-types";

/** The sizes of a pair's long and short position. 0 if there is no position. */
export type SideSizes = Record<"long" | "short", number>;

/** Amounts up to this limit count as 0, because calculations have rounding errors. */
const TRANCHE_EPSILON = 1e-9;

/**
 * Returns the entries that make up the current position, which has `size` coins. The server's list may not include the
 * latest closes yet. So if the entries add up to more than `size`, the excess is subtracted from the newest entries.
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

/** Returns the entries from the server's answer, adjusted to the current sizes of the positions. */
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

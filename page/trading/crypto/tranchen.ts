/** An addition to a position, as far as the page could see it. */
export interface Tranche {
  id: string;
  /** When the growth was seen. */
  zeitMs: number;
  /** The price known at that moment, not the fill price. */
  preis: number;
  menge: number;
  geschaetzt: true;
}

export interface TrancheState {
  /** Oldest first. */
  tranchen: readonly Tranche[];
  /** The size last reported; 0 is none. */
  letzteMenge: number;
  /** A size has been reported: from then on growth is an addition. */
  gesehen?: boolean;
}

const SAME_SIZE = 1e-8;

/** What a newly reported position size makes of the record; the same record when nothing changes. */
export function updateTranchen(
  state: TrancheState,
  size: number,
  price: number,
  nowMs: number,
  newId: () => string,
): TrancheState {
  if (!Number.isFinite(size) || size < 0) return state;
  const isFirst = !state.gesehen && state.tranchen.length === 0;
  if (isFirst || size <= SAME_SIZE) return { tranchen: [], letzteMenge: size <= SAME_SIZE ? 0 : size, gesehen: true };
  const growth = size - state.letzteMenge;
  if (Math.abs(growth) <= SAME_SIZE) return state;
  const next = { letzteMenge: size, gesehen: true };
  if (growth < 0) return { ...next, tranchen: withoutNewest(state.tranchen, -growth) };
  if (!Number.isFinite(price) || price <= 0) return { ...next, tranchen: state.tranchen };
  const added: Tranche = { id: newId(), zeitMs: nowMs, preis: price, menge: growth, geschaetzt: true };
  return { ...next, tranchen: [...state.tranchen, added] };
}

function withoutNewest(tranchen: readonly Tranche[], size: number): Tranche[] {
  const kept = [...tranchen];
  let rest = size;
  while (rest > SAME_SIZE) {
    const newest = kept.pop();
    if (!newest) break;
    if (newest.menge > rest + SAME_SIZE) kept.push({ ...newest, menge: newest.menge - rest });
    rest -= newest.menge;
  }
  return kept;
}

/** An increase of a position's size, estimated from the position sizes that were reported to the page. */
export interface Tranche {
  id: string;
  /** When the increase of the position was reported. */
  zeitMs: number;
  /** The market price at that time. The price of the fill itself isn't known. */
  preis: number;
  menge: number;
  geschaetzt: true;
}

export interface TrancheState {
  /** The increases of the position's size, oldest first. */
  tranchen: readonly Tranche[];
  /** The last reported size of the position; 0 if there is no position. */
  letzteMenge: number;
  /** True after the first report. Only later growth counts as an increase. */
  gesehen?: boolean;
}

const SAME_SIZE = 1e-8;

/**
 * Call when a new size of the position was reported. Returns the new state: if the position has grown, `tranchen`
 * contains the new increase. If it has shrunk, the newest increases are reduced or removed.
 */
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

import { formatOrderSize } from "./maker-step";
import type { MakerEndReason, MakerFinalReport } from "./run-types";

/** An unfilled amount up to this limit counts as 0, because calculations have rounding errors. */
export const MAKER_EPSILON = 1e-9;

interface RunEnd {
  amount: number;
  /** The amount that was filled. */
  done: number;
  grund: MakerEndReason;
  orderOffen: boolean;
  anpassungen: number;
  text?: string | undefined;
}

export function endReport({ amount, done, grund, orderOffen, anpassungen, text }: RunEnd): MakerFinalReport {
  const rest = amount - done;
  if (rest <= MAKER_EPSILON) return { art: "gefuellt", anpassungen };
  if (!(done > MAKER_EPSILON)) return { art: "beendet", grund, orderOffen };
  const amounts = { gefuellt: formatOrderSize(done), rest: formatOrderSize(rest) };
  return { art: "teilgefuellt", anpassungen, ...amounts, grund, orderOffen, ...(text && { text }) };
}

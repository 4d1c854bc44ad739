import type { ChartOverlayProps } from "../../chart/contract";
import { marketOf } from "../crypto/positions/pair-prices";
import type { ChartDesk } from "./chart-desk";
import { draftKindOf } from "./drafts";

/** How the draft would wait at its price; null while nobody can say. Renders only when that changes. */
export function useDraftKind(desk: ChartDesk, { exchangeRecord }: ChartOverlayProps): "limit" | "stop" | null {
  const draft = desk.state((state) => state.draft);
  const positions = exchangeRecord((record) => record.positions);
  return desk.view().prices((prices) => {
    const price = marketOf(prices);
    return draft && price !== null ? draftKindOf(draft, positions, price) : null;
  });
}

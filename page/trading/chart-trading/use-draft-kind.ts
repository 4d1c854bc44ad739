import type { ChartOverlayProps } from "../../chart/contract";
import { marketOf } from "../crypto/positions/pair-prices";
import type { ChartDesk } from "./chart-desk";
import { draftKindOf } from "./drafts";

/** Returns how the draft would wait at its price, or null if the market price is unknown. */
export function useDraftKind(desk: ChartDesk, { exchangeRecord }: ChartOverlayProps): "limit" | "stop" | null {
  const draft = desk.state((state) => state.draft);
  const positions = exchangeRecord((record) => record.positions);
  return desk.view().prices((prices) => {
    const price = marketOf(prices);
    return draft && price !== null ? draftKindOf(draft, positions, price) : null;
  });
}

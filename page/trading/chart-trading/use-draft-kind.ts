import type { ChartOverlayProps } from "../../chart/contract";
import { marketOf } from "../crypto/positions/pair-prices";
import type { ChartDesk } from "./chart-desk";
import { draftKindOf } from "./drafts";

/** Returns the type that the draft's order must have at its price. Null without a draft or a market price. */
export function useDraftKind(desk: ChartDesk, { exchangeRecord }: ChartOverlayProps): "limit" | "stop" | null {
  const draft = desk.state((state) => state.draft);
  const positions = exchangeRecord((record) => record.positions);
  return desk.view().prices((prices) => {
    const price = marketOf(prices);
    return draft && price !== null ? draftKindOf(draft, positions, price) : null;
  });
}

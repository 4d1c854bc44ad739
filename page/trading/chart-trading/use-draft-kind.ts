import { useSyncExternalStore } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import type { ChartDesk } from "./chart-desk";
import { draftKindOf } from "./drafts";

/** How the draft would wait at its price. Renders only when that changes. */
export function useDraftKind(
  desk: ChartDesk,
  { onPrice, barsRef, exchangeRecord }: ChartOverlayProps,
): "limit" | "stop" {
  const draft = desk.state((state) => state.draft);
  return useSyncExternalStore(draft ? onPrice : never, () =>
    draft ? draftKindOf(draft, exchangeRecord.getState().positions, barsRef.current.at(-1)?.close ?? 0) : "limit",
  );
}

const never = () => () => {};

import { useLayoutEffect } from "react";
import type { Store } from "../state/storage/create-store";
import type { ChartExchangeRecord, ShownLines } from "./exchange-record";

/**
 * Shows an overlay's price lines on the chart, together with those of all other overlays, until the overlay is
 * unmounted.
 */
export function useShownLines(record: Store<ChartExchangeRecord>, overlay: string, shown: ShownLines): void {
  useLayoutEffect(() => record.setState(({ lines }) => ({ lines: { ...lines, [overlay]: shown } })));
  useLayoutEffect(
    () => () => record.setState(({ lines: { [overlay]: _gone, ...lines } }) => ({ lines })),
    [record, overlay],
  );
}

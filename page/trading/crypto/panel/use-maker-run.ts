import { useRef, useState } from "react";
import type { MakerPlace, MakerRunReport } from "../maker/run-types";
import { type OrderRun, startOrderRun } from "../sending/start-order-run";

/** The last run that this panel started, while it is mounted. The register of runs knows them all. */
export interface PanelRun {
  exchange: string;
  pair: string;
  digits: number;
  report: MakerRunReport;
  place: MakerPlace | null;
  stop(): void;
}

export interface MakerRunOfPanel {
  run: PanelRun | null;
  /** False when a run of the same side holds its place: nothing was sent. */
  start(order: Pick<OrderRun, "request" | "pricePrecision" | "cTime">): boolean;
  dismiss(): void;
}

/** A run at another exchange than the one that is traded here isn't shown. */
export function useMakerRun(exchange: string): MakerRunOfPanel {
  const [run, setRun] = useState<PanelRun | null>(null);
  const latest = useRef<PanelRun | null>(null);
  const show = (next: PanelRun | null) => {
    latest.current = next;
    setRun(next);
  };
  return {
    run: run?.exchange === exchange ? run : null,
    start: (order) => {
      const { exchange: at, symbol: pair, size } = order.request;
      const own: PanelRun = {
        exchange: at,
        pair,
        digits: order.pricePrecision ?? 2,
        report: { art: "laeuft", orderPreis: null, anpassungen: 0, seitMs: 0, restMenge: size },
        place: null,
        stop: () => stop?.(),
      };
      const change = (patch: Partial<PanelRun>) => {
        Object.assign(own, patch);
        // A later run may stand there by now.
        if (latest.current === own) setRun({ ...own });
      };
      const stop = startOrderRun({
        ...order,
        melde: (report) => change({ report }),
        meldeOrt: (place) => change({ place }),
      });
      if (stop) show(own);
      return stop !== null;
    },
    dismiss: () => show(null),
  };
}

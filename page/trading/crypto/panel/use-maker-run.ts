import { useRef, useState } from "react";
import { newClientId } from "../../../state/client-id";
import { powerOfTenth } from "../../../state/numbers";
import { MakerRunStore, makerRunKey } from "../../maker/maker-runs";
import { isFinal, type MakerPlace, type MakerRunReport, type MakerRunRequest } from "../../maker/run-types";
import { startMakerRun } from "../../maker/start-run";
import { MakerEntryStore } from "../maker-store";
import { refreshCryptoPositions } from "../positions/positions-feed";
import { followRunPrice, type PricedPair } from "./pair-prices";

/** The last run that this panel started, while it is mounted. The register of runs knows them all. */
export interface PanelRun {
  pair: string;
  digits: number;
  report: MakerRunReport;
  place: MakerPlace | null;
  stop(): void;
}

export interface RunOrder extends Pick<MakerRunRequest, "seite" | "aktion" | "menge" | "extra"> {
  pair: PricedPair;
  pricePrecision: number;
}

export interface MakerRunOfPanel {
  run: PanelRun | null;
  isRunning(): boolean;
  /** False when a run of the same side holds its place: nothing was sent. */
  start(order: RunOrder): boolean;
  dismiss(): void;
}

export function useMakerRun(): MakerRunOfPanel {
  const [run, setRun] = useState<PanelRun | null>(null);
  const latest = useRef<PanelRun | null>(null);
  const show = (next: PanelRun | null) => {
    latest.current = next;
    setRun(next);
  };
  return {
    run,
    isRunning: () => latest.current?.report.art === "laeuft",
    start: (order) => {
      const { pair, pricePrecision: digits, seite, aktion, menge, extra } = order;
      const { exchange } = pair;
      const key = makerRunKey(exchange, pair.pair, seite);
      if (!MakerRunStore.getState().reservieren(key)) return false;
      const own: PanelRun = {
        pair: pair.pair,
        digits,
        report: { art: "laeuft", orderPreis: null, anpassungen: 0, seitMs: 0, restMenge: menge },
        place: null,
        stop: () => stop(),
      };
      const change = (patch: Partial<PanelRun>) => {
        Object.assign(own, patch);
        // A later run may stand there by now.
        if (latest.current === own) setRun({ ...own });
      };
      show(own);
      const price = followRunPrice(pair);
      const stop = startMakerRun(
        {
          exchangeId: exchange,
          exSymbol: pair.pair,
          seite,
          aktion,
          menge,
          tick: powerOfTenth(digits),
          kurs: price.now,
          einstellungen: MakerEntryStore.getState().e,
          extra,
          idempotenzKey: newClientId,
        },
        {
          pricePrecision: digits,
          leverageAcknowledged: true,
          unverifiedAcknowledged: extra.unverified_acknowledged === true,
          meldeOrt: (place) => change({ place }),
        },
        {
          key,
          ueberServer: true,
          melde: (report) => {
            change({ report });
            if (!isFinal(report)) return;
            price.end();
            refreshCryptoPositions(exchange);
          },
        },
      );
      return true;
    },
    dismiss: () => show(null),
  };
}

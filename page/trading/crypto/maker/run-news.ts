import { steadyNow } from "../../../state/when";
import { logProtokoll } from "../../commands/protocol-store";
import {
  changeRun,
  heardOfRun,
  isBeyond,
  isUnknownEnd,
  makerOutcome,
  noteRun,
  protocolPlaceOf,
  runOf,
} from "./maker-runs";
import type { OpenRun } from "./open-runs";
import type { MakerAction, MakerFinalReport, MakerPlace, MakerRunOutcome, MakerRunReport } from "./run-types";

type Going = Extract<MakerRunReport, { art: "laeuft" }>;

/** Updates the progress of a maker run for all views, and writes each step to the log. */
export function tellProgress(id: string, report: Going): void {
  const { key, progress: last } = runOf(id) ?? {};
  if (!key || !last) return;
  heardOfRun.set(id, steadyNow());
  const { anpassungen: schritte, restMenge } = report;
  const orderPreis = Number.isFinite(report.orderPreis) ? report.orderPreis : null;
  const { fernster: before, aktion } = last;
  const fernster = orderPreis !== null && !(before && isBeyond(key, aktion, before, orderPreis)) ? orderPreis : before;
  const isStep = schritte !== last.schritte || restMenge !== last.restMenge || (!before && fernster);
  if (isStep) logStep(key, report);
  if (isStep || orderPreis !== last.orderPreis)
    changeRun(id, { progress: { ...last, orderPreis, schritte, restMenge, ...(fernster && { fernster }) } });
}

/**
 * Stores the outcome of a maker run. Call again when there is news about an order that the run left in the market. If
 * the user has closed the notice about that order, the notice appears again only if more of the order was filled.
 */
export function tellEnd(
  id: string,
  { key, menge: auftrag, aktion, cTime, ...run }: OpenRun,
  report: MakerFinalReport,
): MakerRunOutcome {
  const { progress, outcome: last, isDismissed = false, leftAt } = runOf(id) ?? {};
  const { restMenge: menge, schritte } = progress ?? { restMenge: auftrag, schritte: run.schritte };
  const outcome = { ...makerOutcome(report, menge, schritte, aktion, cTime), ...(menge !== auftrag && { auftrag }) };
  if (last && saysTheSame(last, outcome)) {
    changeRun(id, { progress: undefined });
    return last;
  }
  logEnd(key, report, menge);
  const isFilled = outcome.art === "gefuellt" || (last !== undefined && last.rest !== outcome.rest);
  noteRun(id, { key, outcome, leftAt, isDismissed: isDismissed && !progress && !isFilled });
  return outcome;
}

/** Writes the start of a maker run to the log. This text is always German, whatever language the user has chosen. */
export function logStart(key: string, aktion: MakerAction, menge: string, ort: MakerPlace): void {
  const text = `${aktion === "close" ? "Schliessen" : "Eroeffnen"} gestartet (guenstiger Weg)`;
  logProtokoll("klick", protocolPlaceOf(key), text, { menge, wo: ort });
}

function logStep(key: string, report: Going): void {
  const { orderPreis, anpassungen, restMenge } = report;
  const text = anpassungen > 0 ? "Limit-Order nachgezogen" : "Limit-Order gesetzt";
  logProtokoll("order", protocolPlaceOf(key), text, {
    preis: orderPreis ?? "—",
    rest: restMenge,
    schritt: anpassungen,
  });
}

const logEnd = (key: string, report: MakerFinalReport, menge: string): void =>
  logProtokoll(...endEntry(report, menge, protocolPlaceOf(key)));

function endEntry(report: MakerFinalReport, menge: string, wo: string): Parameters<typeof logProtokoll> {
  switch (report.art) {
    case "gefuellt":
      return ["fuellung", wo, "vollstaendig ausgefuehrt", { schritte: report.anpassungen }];
    case "teilgefuellt": {
      const { gefuellt, rest: offen, grund, orderOffen } = report;
      return ["fuellung", wo, "TEILWEISE ausgefuehrt", { gefuellt, offen, grund, orderImMarkt: yesNo(orderOffen) }];
    }
    case "fehler":
      return ["fehler", wo, report.text, { menge }];
    case "beendet":
      return ["storno", wo, `beendet: ${report.grund}`, { menge, orderOffen: yesNo(report.orderOffen) }];
  }
}

/** Returns true if the new outcome contains nothing new for the user. */
const saysTheSame = (last: MakerRunOutcome, next: MakerRunOutcome): boolean =>
  next.art !== "gefuellt" && !isUnknownEnd(last) && last.orderOffen === next.orderOffen && last.rest === next.rest;

const yesNo = (value: boolean) => (value ? "ja" : "nein");

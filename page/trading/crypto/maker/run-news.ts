import { logProtokoll } from "../../commands/protocol-store";
import { isUnknownEnd, type MakerRunOutcome, protocolPlaceOf } from "./maker-runs";
import type { MakerAction, MakerFinalReport, MakerPlace, MakerRunReport } from "./run-types";

/** What the action protocol says of a run. */
export function logStart(key: string, aktion: MakerAction, menge: string, ort: MakerPlace): void {
  const text = `${aktion === "close" ? "Schliessen" : "Eroeffnen"} gestartet (guenstiger Weg)`;
  logProtokoll("klick", protocolPlaceOf(key), text, { menge, wo: ort });
}

export function logStep(key: string, report: Extract<MakerRunReport, { art: "laeuft" }>): void {
  const { orderPreis, anpassungen, restMenge } = report;
  const text = anpassungen > 0 ? "Limit-Order nachgezogen" : "Limit-Order gesetzt";
  logProtokoll("order", protocolPlaceOf(key), text, {
    preis: orderPreis ?? "—",
    rest: restMenge,
    schritt: anpassungen,
  });
}

export const logEnd = (key: string, report: MakerFinalReport, menge: string): void =>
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

/** The same but for the moment: nothing new for the user. */
export const saysTheSame = (last: MakerRunOutcome | undefined, next: MakerRunOutcome): boolean =>
  last !== undefined &&
  next.art !== "gefuellt" &&
  !isUnknownEnd(last) &&
  last.orderOffen === next.orderOffen &&
  last.rest === next.rest;

const yesNo = (value: boolean) => (value ? "ja" : "nein");

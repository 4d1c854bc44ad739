import type { MakerEntrySettings } from "../maker-store";

/** Why a run ended without filling its amount. */
export const MAKER_END_REASONS = [
  "zeit",
  "abstand",
  "abbruch",
  "ablehnungen",
  "storno_fehlgeschlagen",
  "max_schritte",
  "max_laufzeit",
  "zustand_unbekannt",
  "fremd_storniert",
  "fehler",
] as const;

/** "fenster_zu": the page that followed the order is gone, which only the next one can tell. */
export type MakerEndReason = (typeof MAKER_END_REASONS)[number] | "fenster_zu";

export type MakerSide = "long" | "short";
export type MakerAction = "open" | "close";

/** "laeuft" may come many times; every other kind is the last word. Amounts are texts in coins. */
export type MakerRunReport =
  | { art: "laeuft"; orderPreis: number | null; anpassungen: number; seitMs: number; restMenge: string }
  | MakerFinalReport;

export type MakerFinalReport =
  | { art: "gefuellt"; anpassungen: number }
  | {
      art: "teilgefuellt";
      anpassungen: number;
      gefuellt: string;
      rest: string;
      grund: MakerEndReason;
      orderOffen: boolean;
      text?: string;
    }
  | { art: "fehler"; text: string }
  | { art: "beendet"; grund: MakerEndReason; orderOffen: boolean };

export interface MakerRunRequest {
  exchangeId: string;
  exSymbol: string;
  /** Of the position that is opened or closed, not of the order. */
  seite: MakerSide;
  aktion: MakerAction;
  menge: string;
  /** The exchange's smallest price step. */
  tick: number;
  /** The newest price of exactly this pair, and none once whoever asked for the run no longer shows it. */
  kurs(): number | null | undefined;
  einstellungen: MakerEntrySettings;
  /** Goes into every order that the page places itself. */
  extra: { leverage_acknowledged?: boolean; unverified_acknowledged?: boolean };
  idempotenzKey(): string;
  melde(report: MakerRunReport): void;
  /** Told of every order before it leaves. */
  merkeOrder?(order: PlacedOrder): void;
}

/** An order by the client id that it is found under, even when its answer was lost. */
export interface PlacedOrder {
  clientOid: string;
  size: string;
}

/** Whether the run goes on on the server, or in this window only. */
export type MakerPlace = "server" | "terminal";

export type FollowSettings = Pick<
  MakerEntrySettings,
  "geduldSek" | "maxAbstandProzent" | "minAbstandMs" | "abstandTicks" | "nachAblauf"
>;

export function followSettings(request: Pick<MakerRunRequest, "aktion" | "einstellungen">): FollowSettings {
  const { geduldSek, geduldSekSchliessen, maxAbstandProzent, minAbstandMs, abstandTicks, nachAblauf } =
    request.einstellungen;
  return {
    geduldSek: request.aktion === "close" ? geduldSekSchliessen : geduldSek,
    maxAbstandProzent,
    minAbstandMs,
    abstandTicks,
    nachAblauf,
  };
}

export const isFinal = (report: MakerRunReport): report is MakerFinalReport => report.art !== "laeuft";

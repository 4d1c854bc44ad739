import type { CryptoPosition } from "../../../state/server/crypto-types";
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

export interface MakerRunProgress {
  orderPreis: number | null;
  /** How far from the market its order has lain in all. */
  fernster?: number;
  /** How often the order was moved. */
  schritte: number;
  restMenge: string;
  /** By `worldTime`. */
  startMs: number;
  ort: MakerPlace;
  aktion: MakerAction;
}

export interface MakerRunOutcome {
  art: "gefuellt" | "teilgefuellt" | "fehler" | "nicht_gefuellt";
  grund: MakerEndReason | "gefuellt";
  orderOffen: boolean;
  schritte: number;
  /** What was still open when the run last told of itself. */
  menge: string;
  /** What the run was to fill, where that is another amount. */
  auftrag?: string;
  /** When it was told, by the steady clock. */
  zeitMs: number;
  aktion: MakerAction;
  gefuellt?: string;
  rest?: string;
  text?: string;
  /** When the position that it was to close was opened: a later one of the same side isn't meant. */
  cTime?: CryptoPosition["cTime"];
}

/** The text of a failure: the run may go on. */
export const UNDELIVERED_STOP = "stopp_nicht_zugestellt";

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

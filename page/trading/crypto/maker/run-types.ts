import type { CryptoPosition } from "../../../state/server/crypto-types";
import type { MakerEntrySettings } from "../maker-store";

/** The reasons why a maker run can end before its amount is filled. */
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

/**
 * Why a maker run ended. "fenster_zu": the page stopped moving the order along with the price, for example because the
 * page was closed or reloaded.
 */
export type MakerEndReason = (typeof MAKER_END_REASONS)[number] | "fenster_zu";

export type MakerSide = "long" | "short";
export type MakerAction = "open" | "close";

/**
 * A report of a maker run (a limit order that follows the price). "laeuft" (active) can be reported many times. Every
 * other kind is the run's last report. Amounts are strings, in coins.
 */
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
  /** The side of the position, not of the order. */
  seite: MakerSide;
  aktion: MakerAction;
  menge: string;
  /** The smallest price step of the pair. */
  tick: number;
  /** Returns the newest price of exactly this pair, or null if it isn't known. */
  kurs(): number | null | undefined;
  einstellungen: MakerEntrySettings;
  /** The user's confirmations of warnings. They are added to every order that the page places itself. */
  extra: { leverage_acknowledged?: boolean; unverified_acknowledged?: boolean };
  idempotenzKey(): string;
  melde(report: MakerRunReport): void;
  /** Called with each order before it is sent, so that the order can be found after a reload. */
  merkeOrder?(order: PlacedOrder): void;
}

/** An order with its client order id, by which it can be found even if the answer was lost. */
export interface PlacedOrder {
  clientOid: string;
  size: string;
}

/** Says whether the server or this page moves the order of a maker run along with the price. */
export type MakerPlace = "server" | "terminal";

export interface MakerRunProgress {
  orderPreis: number | null;
  /** If the run buys coins: the lowest price of its orders so far. If the run sells coins: the highest price. */
  fernster?: number;
  /** How often the order was moved. */
  schritte: number;
  restMenge: string;
  /** When the run started, in ms by the server's clock (see `worldTime`). */
  startMs: number;
  ort: MakerPlace;
  aktion: MakerAction;
}

export interface MakerRunOutcome {
  art: "gefuellt" | "teilgefuellt" | "fehler" | "nicht_gefuellt";
  grund: MakerEndReason | "gefuellt";
  orderOffen: boolean;
  schritte: number;
  /** The amount that wasn't filled yet in the last report before the run ended. */
  menge: string;
  /** The amount that the run was to fill. Only set if it isn't the same as `menge`. */
  auftrag?: string;
  /** When the outcome was reported, as a `steadyNow` time. */
  zeitMs: number;
  aktion: MakerAction;
  gefuellt?: string;
  rest?: string;
  text?: string;
  /** The opening time of the position that the run was to close. A later position of the same side isn't meant. */
  cTime?: CryptoPosition["cTime"];
}

/** The error text if the command to stop a run didn't reach the server. The run may still be active. */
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

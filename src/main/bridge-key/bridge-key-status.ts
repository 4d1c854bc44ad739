import { KEPT_OUT_REASONS } from "../../page-api/kept-out";
import type { BridgeKeyStatus, LifecycleResult } from "../../page-api/types";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";

export type KeyQuelle = BridgeKeyStatus["quelle"];

/** The codes of the failures that the page can explain to the user. All others are reported as "key_push_failed". */
export const GRUENDE: ReadonlySet<string> = new Set([
  "fetch_failed",
  "auth_required",
  "csrf_blocked",
  "rate_limit",
  "server_error",
  "http_error",
  "no_key_from_server",
  "bridge_not_running",
  "no_bridge",
  "no_reusable_key",
  "key_push_failed",
  ...KEPT_OUT_REASONS,
]);
/** The codes of the failures that need an action by the user, for example a sign-in. */
export const HANDLUNG_NOETIG: ReadonlySet<string> = new Set([
  "auth_required",
  "csrf_blocked",
  "no_key_from_server",
  "no_reusable_key",
  ...KEPT_OUT_REASONS,
]);

export function normiereGrund(reason: unknown): string {
  if (reason === "not_authenticated") return "auth_required";
  return typeof reason === "string" && GRUENDE.has(reason) ? reason : "key_push_failed";
}

/**
 * Builds the status for the page. Copies only the reason and the HTTP status, because the key must not reach the page.
 */
export function baueKeyStatus(
  result: LifecycleResult | null | undefined,
  quelle: KeyQuelle = "start",
  now = Date.now(),
): BridgeKeyStatus {
  if (result?.ok) {
    return { ok: true, reason: null, status: null, quelle, at: now, handlungNoetig: false, wiederholung: false };
  }
  const reason = normiereGrund(result?.reason);
  const status = Number.isInteger(result?.status) ? (result?.status ?? null) : null;
  const handlungNoetig = HANDLUNG_NOETIG.has(reason);
  return { ok: false, reason, status, quelle, at: now, handlungNoetig, wiederholung: !handlungNoetig };
}

export type MeldeKeyStatus = (result: LifecycleResult | null | undefined, quelle: KeyQuelle) => void;

export interface KeyStatusReporter {
  meldeKeyStatus: MeldeKeyStatus;
  /** Call with the reason when the server refuses the bridge. Until a call with null, only this reason is reported. */
  setKeptOut(reason: string | null): void;
  /** Returns the last reported status, or null before the first report. */
  getKeyStatus(): BridgeKeyStatus | null;
}

/** `send` must send the status to the page, on the channel "terminal:bridge:key-status". */
export function createKeyStatusReporter(send: (status: BridgeKeyStatus) => void): KeyStatusReporter {
  let last: BridgeKeyStatus | null = null;
  let keptOut: string | null = null;
  const meldeKeyStatus: MeldeKeyStatus = (result, quelle) => {
    try {
      last = baueKeyStatus(keptOut ? { ok: false, reason: keptOut } : result, quelle);
      send(last);
    } catch (error) {
      warn("lifecycle", `meldeKeyStatus fehlgeschlagen: ${messageOf(error)}`);
    }
  };
  return {
    meldeKeyStatus,
    setKeptOut(reason) {
      if (reason === keptOut) return;
      keptOut = reason;
      meldeKeyStatus({ ok: true }, "repush");
    },
    getKeyStatus: () => last,
  };
}

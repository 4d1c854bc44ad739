import { isRecord } from "../../../../src/page-api/is-record";
import { type Lookup, t } from "../../../texts";
import { tradeErrorKeyOf } from "../trade-errors";
import { UNDELIVERED_STOP } from "./run-types";

/** For the user. Where a call has failed with a mere status or code, that has a text of its own. */
export function messageOf(error: unknown): string {
  const message = isRecord(error) || error instanceof Error ? String(error.message ?? "") : String(error);
  const code = isRecord(error) && isRecord(error.data) ? error.data.error : undefined;
  if (message && message !== code && !/^HTTP \d+$/.test(message)) return message;
  const key = tradeErrorKeyOf(error);
  return key === "unknown" ? textsOf(error) || "fehler" : t(`cryptoTrade.err.${key}`);
}

/** All that the failure says of itself: an exchange's own words may stand in the answer's data only. */
export function textsOf(error: unknown): string {
  if (error instanceof Error) return error.message;
  if (!isRecord(error)) return String(error);
  const data = isRecord(error.data) ? error.data : {};
  return [error.message, data.error, data.message].filter((text) => typeof text === "string").join(" ");
}

/** Why a run has failed, for the user: a stop that never arrived tells it with a code. */
export const failureText = (lookup: Lookup, text: string): string =>
  text === UNDELIVERED_STOP ? lookup("maker.stEnde.storno_fehlgeschlagen") : text;

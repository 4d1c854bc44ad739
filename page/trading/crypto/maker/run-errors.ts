import { isRecord } from "../../../../src/page-api/is-record";
import { type Lookup, t } from "../../../texts";
import { tradeErrorKeyOf } from "../trade-errors";
import { UNDELIVERED_STOP } from "./run-types";

/** Returns an error message for the user. If the error only has a status or a code, returns the text for that. */
export function messageOf(error: unknown): string {
  const message = isRecord(error) || error instanceof Error ? String(error.message ?? "") : String(error);
  const code = isRecord(error) && isRecord(error.data) ? error.data.error : undefined;
  if (message && message !== code && !/^HTTP \d+$/.test(message)) return message;
  const key = tradeErrorKeyOf(error);
  return key === "unknown" ? textsOf(error) || "fehler" : t(`cryptoTrade.err.${key}`);
}

/** Returns all texts of an error, because the exchange's own message may only be in the data of the answer. */
export function textsOf(error: unknown): string {
  if (error instanceof Error) return error.message;
  if (!isRecord(error)) return String(error);
  const data = isRecord(error.data) ? error.data : {};
  return [error.message, data.error, data.message].filter((text) => typeof text === "string").join(" ");
}

/** Returns why a maker run has failed. `UNDELIVERED_STOP` is only a code, so it is replaced by a text for the user. */
export const failureText = (lookup: Lookup, text: string): string =>
  text === UNDELIVERED_STOP ? lookup("maker.stEnde.storno_fehlgeschlagen") : text;

import { refusalOf } from "../../../../src/page-api/refusal";
import type { CommandResult } from "../../commands/outcome";

/** The answer of a bridge program or the server to a trade command. */
export interface MtTradeAnswer {
  success?: boolean;
  message?: string | null;
  /** Contains "retcode_<n>" if MetaTrader returned a code. */
  error?: string | null;
}

/** The texts that the user sees for the return codes of MetaTrader 5. */
export const MT_RETCODE_TEXTS: ReadonlyMap<number, string> = new Map([
  [10004, "Requote — der Preis hat sich geändert, bitte erneut versuchen"],
  [10006, "Vom Broker abgelehnt"],
  [10007, "Vom Trader abgebrochen"],
  [10010, "Nur teilweise ausgeführt"],
  [10013, "Ungültige Anfrage"],
  [10014, "Ungültiges Volumen"],
  [10015, "Ungültiger Preis"],
  [10016, "Ungültige SL/TP-Werte"],
  [10017, "Handel deaktiviert"],
  [10018, "Markt geschlossen"],
  [10019, "Nicht genug Margin"],
  [10020, "Preise veraltet — bitte erneut versuchen"],
  [10021, "Keine Kurse für dieses Symbol"],
  [10026, "AutoTrading vom Server deaktiviert"],
  [10027, "AutoTrading im Terminal deaktiviert"],
  [10030, "Filling-Modus nicht unterstützt"],
  [10031, "Keine Verbindung zum Handelsserver"],
]);

export function mtResultText({ error, message }: MtTradeAnswer, fallback: string): string {
  const code = /retcode_(\d+)/.exec(error ?? "")?.[1];
  return (code && MT_RETCODE_TEXTS.get(Number(code))) || message || fallback;
}

/**
 * Returns true if the user must first switch on a button in MetaTrader, which is off in a new installation. Accounts on
 * other computers report this in MetaTrader's own words.
 */
export const isTradingOff = (message: string): boolean =>
  message === MT_RETCODE_TEXTS.get(10027) || /AutoTrading disabled by client/i.test(message);

export interface BridgeErrorTexts {
  offline: string;
  timeout: string;
  failed: string;
}

export function bridgeErrorText(error: string | null | undefined, texts: BridgeErrorTexts): string {
  if (!error) return texts.failed;
  if (isOffline(error)) return texts.offline;
  return error.includes("query_timeout") ? texts.timeout : error;
}

export const isOffline = (error: string): boolean => /not_connected|connection not found/.test(error);

/** Returns true if the answer was lost, because a program on the way stopped waiting or ended. */
export const isLostAnswer = (error: string): boolean =>
  /RPC timeout|bridge exited|bridge stopping|query_timeout/.test(error);

/**
 * Returns the outcome for an answer without success. "refused" needs a MetaTrader code for a rejection, and "unsent"
 * needs a proof that nothing was sent. After every other error, even MetaTrader's own timeout (10012), the command may
 * have been carried out.
 */
export function resultOfFailure(error: string): Exclude<CommandResult, "done"> {
  const code = Number(/retcode_(\d+)/.exec(error)?.[1]);
  if (code === 10010) return "partly";
  if (code === 10004 || code === 10006 || code === 10007 || (code >= 10013 && code <= 10046)) return "refused";
  if (isMt4Refusal(code)) return "refused";
  return isOffline(error) || error.includes("bridge not running") ? "unsent" : "unclear";
}

/**
 * Returns true if the code is one of MetaTrader 4's own codes for a rejection: by the broker (129 to 150), or by
 * MetaTrader itself before sending (4106 to 4112). After 142 and 143, the broker may still carry out the order.
 */
const isMt4Refusal = (code: number): boolean =>
  (code >= 129 && code <= 150 && code !== 142 && code !== 143) || (code >= 4106 && code <= 4112);

/**
 * Words which show that a failure is more than a plain rejection by the broker: a code, a lost answer, a lost
 * connection, a technical error, or an order that was placed or partly filled. After such a failure, the order may
 * exist.
 */
const NO_PLAIN_REJECTION = new RegExp(
  [
    "retcode_|time-?out|timed out|zeitüberschreitung|expired|abgelaufen|abort|abgebrochen",
    "no (response|reply|answer)|keine (antwort|bestätigung)",
    "bridge|connect|verbindung|network|netzwerk|socket|econn|epipe|offline",
    "processing error|internal|unknown error|unbekannter fehler",
    "placed|part|teil",
  ].join("|"),
  "i",
);

/** Returns true if a failure that the server lists is a rejection in the broker's own words, without a code. */
export const isPlainRejection = (text: string): boolean => !NO_PLAIN_REJECTION.test(text);

export function serverTradeErrorText(failure: unknown, fallback: string): string {
  const { status, code } = refusalOf(failure) ?? {};
  if (status === 429) return "Zu viele Orders — bitte kurz warten.";
  if (code === "connection_offline" || (status === 409 && !code))
    return "Verbindung offline — die Bridge auf dem entfernten Gerät ist gerade nicht erreichbar.";
  if (status === 400 && code === "unknown_connection") return UNKNOWN_CONNECTION;
  if (status === 401 || status === 403) return "Nicht angemeldet — bitte neu einloggen.";
  if (status === 503) return "Dienst vorübergehend nicht verfügbar — bitte erneut versuchen.";
  return fallback;
}

export const UNKNOWN_CONNECTION = "Verbindung nicht bekannt oder offline.";

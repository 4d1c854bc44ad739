import type { BridgeCallResult, MtTradeCommand } from "../../../../src/page-api/types";
import { isLocalMtConnection } from "../../../state/accounts/connection-rules";
import { newClientId } from "../../../state/client-id";
import { isPositive } from "../../../state/numbers";
import { type BridgeCommandResult, bridgeCommandsApi, waitForCommandResult } from "../../../state/server/bridge-routes";
import type { CommandOutcome, CommandResult } from "../../commands/outcome";
import type { CommandAction } from "../../commands/running-commands";
import { resultOf } from "../../crypto/trade-errors";
import {
  bridgeErrorText,
  isLostAnswer,
  isOffline,
  isPlainRejection,
  type MtTradeAnswer,
  mtResultText,
  resultOfFailure,
  serverTradeErrorText,
  UNKNOWN_CONNECTION,
} from "./mt-command-texts";

/**
 * The functions for all commands that change a MetaTrader account. A command is sent only once, because it may have
 * been carried out even if no answer came. The promises of these functions never reject.
 */

/** The account that gets a command. Use `targetOf` or `targetById` to create it from an account in the list. */
export interface MtCommandTarget {
  connectionId: string;
  /** True if the bridge program on this computer serves the account. Other accounts are reached through the server. */
  local: boolean;
  platform: string;
}

export interface MtCommandOutcome extends CommandOutcome {
  /**
   * True if the command was carried out, completely or in part, or if the broker rejected it. Also true if the server
   * accepted the command, but its outcome is still unclear. `success` says whether the command was carried out
   * completely.
   */
  ok: boolean;
  success: boolean;
  via: "local" | "server";
  /** Set if the command may have been carried out although `success` is false. */
  unknown?: true;
}

export interface Sending {
  conn: MtCommandTarget;
  /** Must be new for each action of the user. */
  commandId: string;
  /** Ends the wait for the result of a command that goes through the server. The command itself can't be taken back. */
  signal?: AbortSignal | undefined;
  /** Called when the server has accepted the command. The server lists the command's result under the id `relayId`. */
  onTaken?: ((relayId: string) => void) | undefined;
}

export interface MtOrder extends Sending {
  symbol: string;
  side: "buy" | "sell";
  /** In lots. */
  volume: number;
  sl?: number | null | undefined;
  tp?: number | null | undefined;
}

export function placeMtOrder({ symbol, side, volume, sl, tp, ...sending }: MtOrder): Promise<MtCommandOutcome> {
  const { connectionId } = sending.conn;
  const stops = levels(sl, tp);
  return send(sending, ORDER_TEXTS, {
    local: (connection_id, command_id) => ({ connection_id, action: side, symbol, volume, command_id, ...stops }),
    relay: (key) => bridgeCommandsApi.order({ connectionId, symbol, side, volume, ...stops }, key),
  });
}

export interface MtClose extends Sending {
  ticket: string;
  /** The lots to close. Default: the whole position. For a part, call `closeMtPartial`, which rejects invalid lots. */
  volume?: number | undefined;
}

export function closeMtPosition({ ticket, volume, ...sending }: MtClose): Promise<MtCommandOutcome> {
  const { connectionId } = sending.conn;
  const part = typeof volume === "number" && volume > 0 ? { volume } : {};
  return send(sending, CLOSE_TEXTS, {
    local: (connection_id, command_id) => ({ connection_id, action: "close", ticket, command_id, ...part }),
    relay: (key) => bridgeCommandsApi.closePosition({ connectionId, ticket, ...part }, key),
  });
}

/** Closes a part of a position. Rejects an invalid volume, because `closeMtPosition` would close the whole position. */
export async function closeMtPartial(close: MtClose & { volume: number }): Promise<MtCommandOutcome> {
  return isPositive(close.volume) ? closeMtPosition(close) : notSent(close.conn, "Ungültiges Teilvolumen");
}

export interface MtModify extends Sending {
  ticket: string;
  sl?: number | null | undefined;
  tp?: number | null | undefined;
}

/**
 * Sets the stop, the target or both. If only one is given, the other stays unchanged. This function can't remove a stop
 * or target.
 */
export async function modifyMtPosition({ ticket, sl, tp, ...sending }: MtModify): Promise<MtCommandOutcome> {
  const { connectionId } = sending.conn;
  const stops = levels(sl, tp);
  if (Object.keys(stops).length === 0) return notSent(sending.conn, "Kein gültiger SL/TP-Wert");
  return send(sending, MODIFY_TEXTS, {
    local: (connection_id, command_id) => ({ connection_id, action: "modify", ticket, command_id, ...stops }),
    relay: (key) => bridgeCommandsApi.modify({ connectionId, ticket, ...stops }, key),
  });
}

export function bridgeTradeFunction(): ((command: MtTradeCommand) => Promise<BridgeCallResult>) | null {
  return window.terminal?.bridge?.trade ?? null;
}

export const newOrderCommandId = () => newClientId("t");
export const newPositionCommandId = () => newClientId("c");
export const newCloseAllCommandId = () => newClientId("ca");

interface OperationTexts {
  refused: string;
  failed: string;
  unknown: string;
}

const ORDER_TEXTS: OperationTexts = {
  refused: "Order abgelehnt",
  failed: "Order fehlgeschlagen",
  unknown: "Status unbekannt — bitte in »Positionen« prüfen (Order evtl. ausgeführt).",
};
const CLOSE_TEXTS: OperationTexts = {
  refused: "Schliessen fehlgeschlagen",
  failed: "Schliessen fehlgeschlagen",
  unknown: "Status unbekannt — bitte in »Positionen« prüfen (evtl. bereits geschlossen).",
};
const MODIFY_TEXTS: OperationTexts = {
  refused: "SL/TP ändern fehlgeschlagen",
  failed: "SL/TP ändern fehlgeschlagen",
  unknown: "Status unbekannt — bitte in »Positionen« prüfen (SL/TP evtl. gesetzt).",
};

/** Returns the outcome to show after a reload, for a command whose outcome wasn't known when the page ended. */
export const unheardOutcome = (action: CommandAction): CommandOutcome => {
  const texts = { order: ORDER_TEXTS, close: CLOSE_TEXTS, part: CLOSE_TEXTS, modify: MODIFY_TEXTS }[action];
  return { result: "unclear", message: texts.unknown };
};

const OFFLINE = "Bridge nicht verbunden";
const UNCONFIRMED = "Timeout — keine Bestätigung, bitte Position prüfen";

interface Routes {
  local: (connectionId: string, commandId: string) => MtTradeCommand;
  relay: (key: string) => Promise<{ commandId: string }>;
}

function send({ conn, commandId, signal, onTaken }: Sending, texts: OperationTexts, { local, relay }: Routes) {
  // Don't send an exchange's id to the server, which would take it for a MetaTrader account that it doesn't know yet.
  if (conn.platform === "crypto") return Promise.resolve(notSent(conn, UNKNOWN_CONNECTION));
  return isLocalMtConnection(conn)
    ? sendToBridge(local(conn.connectionId, commandId), texts)
    : sendToServer(() => relay(commandId), texts, signal, onTaken);
}

async function sendToBridge(command: MtTradeCommand, texts: OperationTexts): Promise<MtCommandOutcome> {
  const trade = bridgeTradeFunction();
  if (!trade) return outcome("unsent", "local", OFFLINE);
  try {
    const envelope = await trade(command);
    if (!envelope.ok) return failureOf(envelope.error, texts);
    const result = envelope.result as MtTradeAnswer | null | undefined;
    if (result?.success) return outcome("done", "local", result.message || "ok");
    // If the bridge program has taken the command but sent no readable answer, the outcome is unclear.
    if (!result) return outcome("unclear", "local", UNCONFIRMED);
    return answerOf("local", result, texts, UNCONFIRMED);
  } catch (error) {
    return failureOf((error as Error | null)?.message, texts);
  }
}

/** Returns the outcome of a call that failed without an answer from the broker. */
function failureOf(error: string | null | undefined, texts: OperationTexts): MtCommandOutcome {
  const result = resultOfFailure(error ?? "");
  if (result !== "unclear") {
    const text = bridgeErrorText(error, { offline: OFFLINE, timeout: UNCONFIRMED, failed: texts.failed });
    return outcome(result, "local", text);
  }
  return outcome(result, "local", unclearText(error, texts, UNCONFIRMED));
}

async function sendToServer(
  post: () => Promise<{ commandId: string } | null>,
  texts: OperationTexts,
  signal: AbortSignal | undefined,
  onTaken: Sending["onTaken"],
): Promise<MtCommandOutcome> {
  const unclear = outcome("unclear", "server", texts.unknown);
  try {
    const taken = await post();
    // If the server has taken the command but sent no id, the result of this command can't be distinguished from the
    // results of others.
    if (!taken?.commandId) return unclear;
    onTaken?.(taken.commandId);
    const result = await waitForCommandResult(taken.commandId, 10_000, 500, signal);
    if (signal?.aborted) return { ...unclear, ok: false, message: "abgebrochen" };
    return result ? serverCommandResult(result, texts.refused, texts) : unclear;
  } catch (failure) {
    if (resultOf(failure) === "unclear") return { ...unclear, ok: false };
    return outcome("unsent", "server", serverTradeErrorText(failure, texts.failed));
  }
}

export function serverCommandResult(
  { success, message }: BridgeCommandResult,
  fallback: string,
  texts: Pick<OperationTexts, "unknown"> = ORDER_TEXTS,
): MtCommandOutcome {
  if (success) return outcome("done", "server", message || "ok");
  const said = message ?? "";
  if (isPlainRejection(said)) return outcome("refused", "server", said || fallback);
  return answerOf("server", { error: said, message: said }, { ...texts, refused: fallback }, texts.unknown);
}

/** Returns the outcome for an answer that doesn't report a success. */
function answerOf(
  via: "local" | "server",
  answer: MtTradeAnswer,
  texts: Pick<OperationTexts, "refused" | "unknown">,
  lost: string,
): MtCommandOutcome {
  const error = answer.error || answer.message || "";
  const result = resultOfFailure(error);
  if (result === "unclear") return outcome(result, via, unclearText(answer.message || error, texts, lost));
  return outcome(result, via, isOffline(error) ? OFFLINE : mtResultText(answer, texts.refused));
}

/**
 * Returns the message for an unclear outcome. `said` is the received error text, if there is one. If that text only
 * says that the answer got lost, returns `lost`.
 */
function unclearText(said: string | null | undefined, { unknown }: Pick<OperationTexts, "unknown">, lost: string) {
  if (!said) return unknown;
  return isLostAnswer(said) ? lost : `${said} · ${unknown}`;
}

function outcome(result: CommandResult, via: "local" | "server", message: string): MtCommandOutcome {
  const isAnswered = result === "unclear" ? via === "server" : result !== "unsent";
  const success = result === "done";
  return { result, ok: isAnswered, success, via, message, ...(result === "unclear" && { unknown: true }) };
}

const notSent = ({ local }: MtCommandTarget, message: string): MtCommandOutcome =>
  outcome("unsent", local === true ? "local" : "server", message);

/** Returns the outcome for an account that isn't in the terminal's list, so that no command can be sent to it. */
export const notInList = (): MtCommandOutcome => outcome("unsent", "server", UNKNOWN_CONNECTION);

/** Leaves out every value that isn't a price, because 0 would remove the stop or target from the position. */
const levels = (sl: unknown, tp: unknown) => ({ ...(isPositive(sl) ? { sl } : {}), ...(isPositive(tp) ? { tp } : {}) });

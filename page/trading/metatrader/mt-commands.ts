import type { BridgeCallResult, MtTradeCommand } from "../../../src/page-api/types";
import { newClientId } from "../../state/client-id";
import { type BridgeCommandResult, bridgeCommandsApi, waitForCommandResult } from "../../state/server/bridge-routes";
import {
  bridgeErrorText,
  isLostAnswer,
  isUnclearFailure,
  type MtTradeAnswer,
  mtResultText,
  serverTradeErrorText,
} from "./mt-command-texts";

/**
 * Every change on a MetaTrader account. A command is sent once and never again, whatever comes of it: it may have been
 * carried out although no answer came. None of these functions rejects.
 */

export interface MtCommandTarget {
  connectionId: string;
  /** Served by the bridge on this machine; every other account is reached through the server. */
  local: boolean;
  platform: string;
}

export interface MtCommandOutcome {
  /** An answer about the command came back, be it a refusal. */
  ok: boolean;
  success: boolean;
  via: "local" | "server";
  /** For the user, as it is. */
  message: string;
  /** Nobody knows whether a relayed command was carried out. */
  unknown?: true;
}

export const isDone = ({ ok, success, unknown }: MtCommandOutcome): boolean => ok && success && !unknown;

/** The command may have been carried out or not, on either road. */
export const isUnclear = ({ unknown, message }: MtCommandOutcome): boolean =>
  unknown === true || message === UNCONFIRMED;

interface Sending {
  conn: MtCommandTarget;
  /** Made once per action of the user. */
  commandId: string;
  /** Ends the wait for a relayed command's result; the command itself can't be taken back. */
  signal?: AbortSignal | undefined;
}

export interface MtOrder extends Sending {
  symbol: string;
  side: "buy" | "sell";
  /** Lots. */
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
  /** Lots; the whole position when absent. Anything computed goes through `closeMtPartial`. */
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

/** Refuses a volume that is none, where `closeMtPosition` would close everything. */
export async function closeMtPartial(close: MtClose & { volume: number }): Promise<MtCommandOutcome> {
  return isLevel(close.volume) ? closeMtPosition(close) : notSent(close.conn, "Ungültiges Teilvolumen");
}

export interface MtModify extends Sending {
  ticket: string;
  sl?: number | null | undefined;
  tp?: number | null | undefined;
}

/** Sets the given levels and leaves the other alone; no level can be removed. */
export async function modifyMtPosition({ ticket, sl, tp, ...sending }: MtModify): Promise<MtCommandOutcome> {
  const { connectionId } = sending.conn;
  const stops = levels(sl, tp);
  if (Object.keys(stops).length === 0) return notSent(sending.conn, "Kein gültiger SL/TP-Wert");
  return send(sending, MODIFY_TEXTS, {
    local: (connection_id, command_id) => ({ connection_id, action: "modify", ticket, command_id, ...stops }),
    relay: (key) => bridgeCommandsApi.modify({ connectionId, ticket, ...stops }, key),
  });
}

export const isLocalMtConnection = ({ platform, local }: MtCommandTarget): boolean =>
  platform !== "crypto" && local === true;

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
const OFFLINE = "Bridge nicht verbunden";
const UNCONFIRMED = "Timeout — keine Bestätigung, bitte Position prüfen";

interface Roads {
  local: (connectionId: string, commandId: string) => MtTradeCommand;
  relay: (key: string) => Promise<{ commandId: string }>;
}

const send = ({ conn, commandId, signal }: Sending, texts: OperationTexts, { local, relay }: Roads) =>
  isLocalMtConnection(conn)
    ? sendToBridge(local(conn.connectionId, commandId), texts)
    : sendToServer(() => relay(commandId), texts, signal);

async function sendToBridge(command: MtTradeCommand, texts: OperationTexts): Promise<MtCommandOutcome> {
  const failed = (message: string): MtCommandOutcome => ({ ok: false, success: false, via: "local", message });
  const trade = bridgeTradeFunction();
  if (!trade) return failed(OFFLINE);
  try {
    const envelope = await trade(command);
    if (!envelope.ok) {
      const { error } = envelope;
      if (isLostAnswer(error)) return failed(UNCONFIRMED);
      return failed(bridgeErrorText(error, { offline: OFFLINE, timeout: UNCONFIRMED, failed: texts.failed }));
    }
    const result = envelope.result as MtTradeAnswer | null | undefined;
    // The bridge took the command, and what it said of it can't be read.
    if (!result) return failed(UNCONFIRMED);
    if (result.success) return { ok: true, success: true, via: "local", message: result.message || "ok" };
    if (isLostAnswer(result.error)) return failed(UNCONFIRMED);
    return { ok: true, success: false, via: "local", message: mtResultText(result, texts.refused) };
  } catch (error) {
    return failed((error as Error | null)?.message || "Unbekannter Fehler");
  }
}

async function sendToServer(
  post: () => Promise<{ commandId: string } | null>,
  texts: OperationTexts,
  signal: AbortSignal | undefined,
): Promise<MtCommandOutcome> {
  const unclear: MtCommandOutcome = { ok: true, success: false, via: "server", unknown: true, message: texts.unknown };
  try {
    const taken = await post();
    // Taken without an id: no result can ever be told from those of other commands.
    if (!taken?.commandId) return unclear;
    const result = await waitForCommandResult(taken.commandId, 10_000, 500, signal);
    if (signal?.aborted) return { ok: false, success: false, via: "server", message: "abgebrochen" };
    if (!result || (!result.success && isLostAnswer(result.message))) return unclear;
    return serverCommandResult(result, texts.refused);
  } catch (failure) {
    if (isUnclearFailure(failure)) return { ...unclear, ok: false };
    return { ok: false, success: false, via: "server", message: serverTradeErrorText(failure, texts.failed) };
  }
}

export function serverCommandResult({ success, message }: BridgeCommandResult, fallback: string): MtCommandOutcome {
  if (success) return { ok: true, success: true, via: "server", message: message || "ok" };
  const text = mtResultText({ error: message ?? "", message: message ?? "" }, fallback);
  return { ok: true, success: false, via: "server", message: text };
}

const notSent = ({ local }: MtCommandTarget, message: string): MtCommandOutcome => ({
  ok: false,
  success: false,
  via: local === true ? "local" : "server",
  message,
});

const isLevel = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value) && value > 0;

/** A 0 would take the stop off the position: what is no price is left out. */
const levels = (sl: unknown, tp: unknown) => ({ ...(isLevel(sl) ? { sl } : {}), ...(isLevel(tp) ? { tp } : {}) });

import type { IpcMain, IpcMainInvokeEvent } from "electron";
import { INVOKE_CHANNEL_NAMES, type InvokeChannel } from "../page-api/channels";
import type { BridgeCallResult } from "../page-api/types";
import { ergebnisKurz } from "./log/log-quiet";
import { log, warn } from "./log/logger";
import { messageOf } from "./log/message-of";
import { redactedStart } from "./log/redact";

type Params = Record<string, unknown>;
export type CallBridge = (method: string, params?: Params) => Promise<unknown>;

const WHITELIST: ReadonlySet<string> = new Set(INVOKE_CHANNEL_NAMES);

export function ensureWhitelisted(channel: string): void {
  if (!WHITELIST.has(channel)) throw new Error(`IPC channel not whitelisted: ${channel}`);
}

export interface Registry {
  /** Registers a handler. If the handler throws, the page gets the error's message in `error`. */
  safeHandle(channel: InvokeChannel, handler: (...args: unknown[]) => unknown): void;
  /** Registers a channel that sends a request to the bridge. The page gets a record that tells success from failure. */
  bridgeMutation(channel: InvokeChannel, method: string): void;
}

/**
 * `mayCall` returns true if a page may call the handlers. The window also shows sign-in pages, and these must not
 * trade.
 */
export function createRegistry(
  ipc: Pick<IpcMain, "handle">,
  mayCall: (event: IpcMainInvokeEvent) => boolean,
  callBridge: CallBridge,
): Registry {
  function safeHandle(channel: InvokeChannel, handler: (...args: unknown[]) => unknown): void {
    ensureWhitelisted(channel);
    ipc.handle(channel, async (event, ...args) => {
      try {
        return mayCall(event) ? await handler(...args) : { error: "caller not allowed" };
      } catch (failure) {
        return { error: messageOf(failure) };
      }
    });
  }

  async function callInEnvelope(channel: string, method: string, params: Params): Promise<BridgeCallResult> {
    log("ipc", `${channel} →`, params);
    try {
      const result = await callBridge(method, params);
      log("ipc", `${channel} ← ok`, ergebnisKurz(result));
      return { ok: true, result };
    } catch (failure) {
      warn("ipc", `${channel} ← error:`, redactedStart(messageOf(failure)));
      return { ok: false, error: messageOf(failure) };
    }
  }

  return {
    safeHandle,
    bridgeMutation: (channel, method) =>
      safeHandle(channel, (params) => callInEnvelope(channel, method, (params ?? {}) as Params)),
  };
}

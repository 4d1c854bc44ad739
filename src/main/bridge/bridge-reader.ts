import type { BridgeLogEntry, BridgeStatusSnapshot } from "../../page-api/types";
import type { BridgeLog } from "../log/bridge-log";
import { LeiseZaehler, leiseMethode, WiederholDrossel } from "../log/log-quiet";
import { redactedStart, redactText } from "../log/redact";
import type { BridgeCalls } from "./bridge-calls";
import {
  answeredId,
  type BridgeMessage,
  type BridgeNotification,
  isNotification,
  isOversized,
  parseMessage,
  READY_TEXT,
} from "./bridge-protocol";
import { readSnapshot } from "./bridge-snapshot";

const MAX_LOGGED_LINE = 500;
/** Matches the time at the start of a line. Lines that only differ in their time count as repetitions. */
const LEADING_TIME = /^[[\d\-:.,TZ+\s\]]+/;

/** Notifications that come many times a second. To save time, they are forwarded without checking their content. */
const PUSHES = new Map<string, "tick" | "positions" | "account">([
  ["event.tick", "tick"],
  ["event.positions", "positions"],
  ["event.account", "account"],
]);

export interface ReaderSinks {
  log: BridgeLog;
  calls: BridgeCalls;
  /** Called for every sign that the bridge is working. After a start, only the first call has an effect. */
  markReady: (via: "stderr-log" | "stdout-msg") => void;
  onStatus: (snapshot: BridgeStatusSnapshot) => void;
  raise: (event: "tick" | "positions" | "account" | "event", payload: unknown) => void;
  raiseLog: (level: BridgeLogEntry["level"], message: string) => void;
}

/** Turns the bridge's output into responses and events. Logs and skips invalid lines. */
export class BridgeReader {
  private readonly _leise: LeiseZaehler;
  private readonly _stderr: WiederholDrossel;

  constructor(private readonly _sinks: ReaderSinks) {
    this._leise = new LeiseZaehler((line) => _sinks.log.log("bridge.stdout", line));
    this._stderr = new WiederholDrossel((line) => _sinks.log.log("bridge.stderr", line));
  }

  /** Logs the counts of the suppressed lines, so that they come before the next log line. */
  flush(): void {
    this._stderr.flush();
    this._leise.flush();
  }

  stderr(line: string): void {
    const text = redactText(line);
    this._sinks.raiseLog("info", text);
    this._stderr.melde(text.replace(LEADING_TIME, "") || text, text);
    if (line.includes(READY_TEXT)) this._sinks.markReady("stderr-log");
  }

  stdout(line: string): void {
    const { log, calls, raiseLog } = this._sinks;
    if (isOversized(line)) {
      raiseLog("warn", "oversized stdout line dropped");
      log.warn("bridge.stdout", `oversized line dropped (${line.length} chars)`);
      calls.settle({ jsonrpc: "2.0", id: answeredId(line), error: { message: "response too large" } });
      return;
    }
    const quiet = leiseMethode(line);
    if (quiet) this._leise.merke(quiet);
    else log.log("bridge.stdout", redactedStart(line, MAX_LOGGED_LINE) + (line.length > MAX_LOGGED_LINE ? "…" : ""));
    this._dispatchLine(line);
  }

  private _dispatchLine(line: string): void {
    let message: BridgeMessage | null;
    try {
      message = parseMessage(line);
    } catch {
      this._sinks.raiseLog("warn", `invalid JSON from bridge: ${redactedStart(line, 200)}`);
      return;
    }
    if (!message) {
      this._sinks.raiseLog("warn", "non-2.0 message from bridge");
      return;
    }
    this._sinks.markReady("stdout-msg");
    if (isNotification(message)) this._onNotification(message);
    else this._sinks.calls.settle(message);
  }

  private _onNotification(message: BridgeNotification): void {
    const { method, params } = message;
    const push = PUSHES.get(method);
    if (push && params) this._sinks.raise(push, params);
    else if (method === "event.status_changed" && params) {
      this._sinks.log.log("bridge.event", "status_changed", params);
      this._sinks.onStatus(readSnapshot(params));
    } else {
      this._sinks.log.log("bridge.event", method);
      this._sinks.raise("event", message);
    }
  }
}

import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { startLimit } from "../../page-api/limit";
import type {
  BridgeAccountEvent,
  BridgeLifecycleState,
  BridgeLogEntry,
  BridgePositionsEvent,
  BridgeStatusSnapshot,
  Tick,
} from "../../page-api/types";
import type { BridgeLog } from "../log/bridge-log";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import { redactText } from "../log/redact";
import { bridgeVersions } from "../updates/bridge-versions";
import { BridgeCalls } from "./bridge-calls";
import { BridgeChild } from "./bridge-child";
import { startBridge } from "./bridge-process";
import { logSpawnChoice, resolveSpawn } from "./bridge-program";
import type { BridgeNotification } from "./bridge-protocol";
import { BridgeReader } from "./bridge-reader";
import { readSnapshot } from "./bridge-snapshot";
import { BridgeStatus } from "./bridge-status";
import { askUntilReady, watchForHang } from "./bridge-watch";
import { killStaleBridgeProcesses } from "./stale-bridges";

export { resolveSpawn };

/** The waits before the restarts after a failure. The last wait is used for all further restarts. */
const RESTART_WAITS_MS = [1_500, 2_500, 4_500, 60_000, 120_000, 300_000];
const FAST_RESTARTS = 3;
/** If the bridge has run for at least this time before a failure, the restarts begin with the shortest wait again. */
const SOUND_RUN_MS = 20_000;
const READY_TIMEOUT_MS = 10_000;

const NOT_FOUND = "Bridge executable not found (no bundled bridge.exe, no python3).";

export interface BridgeEvents {
  state: [BridgeLifecycleState];
  status: [BridgeStatusSnapshot];
  tick: [Tick];
  positions: [BridgePositionsEvent];
  account: [BridgeAccountEvent];
  log: [BridgeLogEntry];
  /** All other notifications of the bridge. */
  event: [BridgeNotification];
}

export interface BridgeManagerOptions {
  resolveSpawn: typeof resolveSpawn;
  killStaleBridgeProcesses: typeof killStaleBridgeProcesses;
  spawn: (command: string, args: string[], options: { env: NodeJS.ProcessEnv }) => ChildProcessWithoutNullStreams;
  /** Called if a program of this version couldn't be started, or ended or stayed silent before it was ready. */
  noteFailedStart: (version: string) => void;
  log: BridgeLog;
}

/**
 * One run of the bridge program. Commands that were sent to an earlier run, but not begun before its end, are never
 * carried out.
 */
export interface BridgeRun {
  run: string;
  /** True if a process of an earlier run may still be active. */
  hasOthers: boolean;
}

interface Start {
  promise: Promise<void>;
  resolve: () => void;
  reject: (error: Error) => void;
}

/**
 * Starts, watches and stops the bridge, the program that connects the terminal to MetaTrader. After a start, a program
 * that crashes, hangs or doesn't get ready is always replaced, until the next stop. Late events of an earlier process
 * never affect its successor.
 */
export class BridgeSubprocessManager extends EventEmitter<BridgeEvents> {
  private readonly _options: BridgeManagerOptions;
  private readonly _calls: BridgeCalls;
  private readonly _reader: BridgeReader;
  private _state: BridgeLifecycleState = "idle";
  private _run: BridgeRun | undefined;
  private _child: BridgeChild | null = null;
  /** Processes that were told to end, but are still running. */
  private readonly _dying = new Set<BridgeChild>();
  private _start: Start | null = null;
  private _endReadyLimit = () => {};
  /** Stops the repeated check of the process: whether it is ready yet, and later whether it still responds. */
  private _endWatch = () => {};
  private _restartTimer: NodeJS.Timeout | undefined;
  private _failures = 0;
  private _readySince = Number.POSITIVE_INFINITY;
  private _intentionalStop = false;
  private readonly _status = new BridgeStatus();
  private _spawnedVersion: string | null = null;

  constructor(options: Partial<BridgeManagerOptions> = {}) {
    super();
    const noteFailedStart = (version: string) => bridgeVersions.noteFailedStart(version);
    this._options = {
      resolveSpawn,
      killStaleBridgeProcesses,
      spawn: startBridge,
      noteFailedStart,
      log: logger,
      ...options,
    };
    this._calls = new BridgeCalls(this._log);
    this._reader = new BridgeReader({
      log: this._log,
      calls: this._calls,
      markReady: (via) => this._markReady(via),
      onStatus: (snapshot) => {
        // Ignore the status of a program that is being stopped, because the program would look as if it were running.
        if (this._state === "idle") return;
        this._status.note(snapshot);
        this._raise("status", this.getLastStatus());
      },
      raise: (event, payload) => this._raise(event, payload),
      raiseLog: (level, message) => this._raiseLog(level, message),
    });
  }

  getState(): BridgeLifecycleState {
    return this._state;
  }

  /** Returns the last run of the bridge program, even if the program has ended since. */
  getRun(): BridgeRun | undefined {
    return this._run;
  }

  /** Returns the last status. After the bridge has ended, its accounts are still listed, but not as connected. */
  getLastStatus(): BridgeStatusSnapshot | null {
    return this._status.read(this._state);
  }

  isRunning(): boolean {
    return this._state === "running";
  }

  /** Returns the version of the bridge that was started last, even if that bridge has ended since. Null if unknown. */
  getSpawnedVersion(): string | null {
    return this._spawnedVersion;
  }

  /** Starts the bridge, and resolves when the bridge is ready. Calls during a start share the same start. */
  start(): Promise<void> {
    if (this._state === "running") return Promise.resolve();
    if (this._state === "starting") return this._start?.promise ?? Promise.resolve();
    this._intentionalStop = false;
    // Cancel the restart that was scheduled after a crash. If this start fails too, `_restartTimer` gets a new timer.
    // `stop` could then no longer cancel the old timer, which would start the stopped bridge again.
    clearTimeout(this._restartTimer);
    // If `stop` has interrupted an earlier start, the promise of that start may still be pending. Reject the promise
    // now, because the new start replaces the earlier one.
    this._endStart(new Error(beforeReady(null, null)));
    const start = openStart();
    this._start = start;
    this._child = null;
    this._setState("starting");
    void this._launchAlone(start);
    return start.promise;
  }

  /**
   * Sends a request, and resolves to the bridge's `result`. If the bridge returns an error, rejects with an error that
   * has the bridge's `code`, and `rpc: true`.
   */
  call(method: string, params: Record<string, unknown> = {}): Promise<unknown> {
    const child = this._child;
    if (!child || !this.isRunning()) return Promise.reject(new Error(`bridge not running (state=${this._state})`));
    const answer = this._calls.send(method, params, (text) => child.write(text));
    if (method !== "status") return answer;
    // Store this response as the latest status, too, because the bridge might not report its accounts again by itself.
    return answer.then((told) => {
      if (child === this._child && this.isRunning()) this._status.note(readSnapshot(told));
      return told;
    });
  }

  /** Stops the bridge, and resolves when the process has ended. During another stop, resolves at once. */
  async stop(): Promise<void> {
    this._intentionalStop = true;
    this._endWatch();
    this._reader.flush();
    this._log.log("bridge", `stop() requested (state=${this._state})`);
    clearTimeout(this._restartTimer);
    this._failures = 0;
    const child = this._child;
    if (child && this._state === "idle") return;
    this._setState("idle");
    if (child) {
      this._calls.failAll("bridge stopping");
      this._dying.add(child);
      child.shutDown();
    } else {
      // If a start is still waiting for an earlier process to end, reject that start.
      this._endStart(new Error(beforeReady(null, null)));
    }
    await this._allGone();
  }

  /** Kills the bridge at once, and doesn't restart it. Call when this program must exit immediately. */
  kill(): void {
    this._intentionalStop = true;
    clearTimeout(this._restartTimer);
    this._endStart(new Error(beforeReady(null, null)));
    this._child?.kill();
    for (const child of this._dying) child.kill();
  }

  private get _log() {
    return this._options.log;
  }

  private async _allGone(): Promise<void> {
    await Promise.all([...this._dying].map((child) => child.gone));
  }

  /**
   * Waits until all earlier bridge processes have ended, then starts a new one. Two bridges would compete for the
   * accounts and the local port.
   */
  private async _launchAlone(start: Start): Promise<void> {
    await this._allGone();
    if (this._start !== start) return;
    const isAlone = await this._options.killStaleBridgeProcesses();
    if (this._start === start) this._launch(isAlone);
  }

  private _launch(isAlone: boolean): void {
    const { command, args, env, version } = this._options.resolveSpawn();
    this._spawnedVersion = version;
    if (command === null) {
      this._setState("error");
      this._raiseLog("error", NOT_FOUND);
      this._log.error("bridge", "resolveSpawn: NO command found — bridge cannot start");
      this._endStart(new Error(NOT_FOUND));
      this._scheduleRestart();
      return;
    }
    this._log.log("bridge", "resolveSpawn →", { command, args, envKeys: Object.keys(env) });
    logSpawnChoice(command, this._log);
    try {
      this._child = this._spawn(command, args, env);
    } catch (error) {
      // Report the version first, so that the next start uses another version.
      if (version) this._options.noteFailedStart(version);
      this._setState("error");
      this._log.error("bridge", "spawn threw:", messageOf(error));
      this._endStart(error as Error);
      this._scheduleRestart();
      return;
    }
    this._run = { run: randomUUID(), hasOthers: !isAlone };
    this._log.log("bridge", `spawned PID=${this._child.pid}`);
    this._endWatch = askUntilReady(this._child, this._log);
    this._endReadyLimit = startLimit(READY_TIMEOUT_MS, () => this._onReadyDeadline());
  }

  private _spawn(command: string, args: string[], env: Record<string, string>): BridgeChild {
    const whileOwn =
      <T>(handle: (value: T) => void) =>
      (value: T) => {
        if (this._child === child) handle(value);
      };
    const process_ = this._options.spawn(command, args, {
      // Make the bridge, a Python program, write UTF-8 without delay. A program that is packed into one file uses only
      // the last variable.
      env: { ...process.env, ...env, PYTHONUNBUFFERED: "1", PYTHONIOENCODING: "utf-8", PYTHONUTF8: "1" },
    });
    const child: BridgeChild = new BridgeChild(process_, {
      stdout: whileOwn((line) => this._reader.stdout(line)),
      stderr: whileOwn((line) => this._reader.stderr(line)),
      stdinError: whileOwn((error) => {
        if (!this._intentionalStop) this._raiseLog("warn", `stdin error: ${error.message}`);
      }),
      error: (error) => this._raiseLog("error", `spawn error: ${error.message}`),
      exit: (code, signal) => this._onChildExit(child, code, signal),
    });
    return child;
  }

  private _markReady(via: "stderr-log" | "stdout-msg"): void {
    if (this._state !== "starting") return;
    this._log.log("bridge", `READY (via ${via}) → running`);
    this._setState("running");
    this._endWatch();
    const child = this._child;
    if (child) this._endWatch = watchForHang(child, this._calls, (open) => this._endHung(child, open));
    this._readySince = performance.now();
    this._endStart();
  }

  private _endHung(child: BridgeChild, open: readonly string[]): void {
    this._raiseLog("error", "bridge hangs — ending it");
    this._log.error("bridge", `Bridge antwortet nicht mehr, wird beendet (offen: ${open.join(", ") || "nichts"})`);
    child.kill();
  }

  private _onReadyDeadline(): void {
    const child = this._child;
    if (!child || !this._start) return;
    const { stdout, stderr } = child.unfinished();
    const tail = (text: string) => JSON.stringify(redactText(text).slice(-800));
    this._log.error(
      "bridge",
      `READY TIMEOUT (${READY_TIMEOUT_MS}ms) — keine ready-Erkennung. stderr-tail=${tail(stderr)} stdout-tail=${tail(stdout)}`,
    );
    this._endWatch();
    // From now on, ignore the end of this process, and also a late sign that it is ready.
    this._child = null;
    this._dying.add(child);
    child.terminate();
    const failure = new Error(`Bridge ready timeout (${READY_TIMEOUT_MS}ms)`);
    if (this._intentionalStop) this._endStart(failure);
    else this._failStart(failure);
  }

  private _failStart(error: Error): void {
    // Report the version first, so that the next start uses another version.
    if (this._spawnedVersion) this._options.noteFailedStart(this._spawnedVersion);
    this._endStart(error);
    this._setState("crashed");
    this._scheduleRestart();
  }

  /** Resolves the promise of the running `start`, or rejects the promise if there is an error. Ends the time limit. */
  private _endStart(error?: Error): void {
    this._endReadyLimit();
    const start = this._start;
    this._start = null;
    if (error) start?.reject(error);
    else start?.resolve();
  }

  private _onChildExit(child: BridgeChild, code: number | null, signal: string | null): void {
    this._dying.delete(child);
    if (child !== this._child) {
      this._log.log("bridge", `former child exit PID=${child.pid} code=${code} signal=${signal}`);
      return;
    }
    this._reader.flush();
    this._log.log("bridge", `child exit code=${code} signal=${signal} intentional=${this._intentionalStop}`);
    this._endWatch();
    this._child = null;
    this._calls.failAll(`bridge exited (code=${code}, signal=${signal})`);
    if (this._intentionalStop) {
      this._endStart(new Error(beforeReady(code, signal)));
      this._setState("idle");
      return;
    }
    this._raiseLog("error", `bridge subprocess crashed (code=${code}, signal=${signal})`);
    if (this._start) {
      this._failStart(new Error(beforeReady(code, signal)));
      return;
    }
    if (performance.now() - this._readySince >= SOUND_RUN_MS) this._failures = 0;
    this._setState("crashed");
    this._scheduleRestart();
  }

  private _scheduleRestart(): void {
    const attempt = ++this._failures;
    const delay = RESTART_WAITS_MS[Math.min(attempt, RESTART_WAITS_MS.length) - 1] as number;
    if (attempt === FAST_RESTARTS + 1) {
      this._raiseLog("error", `bridge crashed ${FAST_RESTARTS} times in 60s — entering error state`);
    }
    if (attempt > FAST_RESTARTS) this._setState("error");
    const count = attempt > FAST_RESTARTS ? String(attempt) : `${attempt}/${FAST_RESTARTS}`;
    this._raiseLog("warn", `bridge will restart in ${delay}ms (attempt ${count})`);
    this._restartTimer = setTimeout(() => {
      this.start().catch((error: Error) => this._raiseLog("error", `restart failed: ${error.message}`));
    }, delay);
  }

  private _setState(state: BridgeLifecycleState): void {
    if (state === this._state) return;
    this._log.log("bridge", `state: ${this._state} → ${state}`);
    this._state = state;
    if (state !== "running") this._status.noteEnd();
    this._raise("state", state);
  }

  private _raiseLog(level: BridgeLogEntry["level"], message: string): void {
    this._raise("log", { level, message, timestamp: Date.now() });
  }

  /**
   * Calls the listeners of an event. Logs their errors, so that a faulty listener can't stop the bridge's other work.
   */
  private _raise(event: keyof BridgeEvents, payload: unknown): void {
    try {
      (this as EventEmitter).emit(event, payload);
    } catch (error) {
      this._log.error("bridge", `${event} listener threw:`, messageOf(error));
    }
  }
}

function openStart(): Start {
  let resolve!: () => void;
  let reject!: (error: Error) => void;
  const promise = new Promise<void>((fulfil, refuse) => {
    resolve = fulfil;
    reject = refuse;
  });
  return { promise, resolve, reject };
}

const beforeReady = (code: number | null, signal: string | null) =>
  `bridge exited before ready (code=${code}, signal=${signal})`;

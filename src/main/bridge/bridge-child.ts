import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { startLimit } from "../../page-api/limit";
import { LineSplitter, MAX_LINE_BYTES, SHUTDOWN_REQUEST } from "./bridge-protocol";

/** The time for a clean end: 2 s to answer the shutdown request, and 5 s to end after the answer. */
const SHUTDOWN_WAIT_MS = 2_000 + 5_000;
const KILL_DELAY_MS = 2_000;
/** The longest wait for the report that a killed process has ended. */
const EXIT_REPORT_MS = 500;

const STDERR_LIMIT = 16_384;
const TAIL_CONTEXT = 4_000;

export interface ChildHandlers {
  stdout: (line: string) => void;
  stderr: (line: string) => void;
  stdinError: (error: Error) => void;
  /** Called if the program can't be started, or if a signal can't be sent to the program. */
  error: (error: Error) => void;
  /** Called once, when the process has ended. */
  exit: (code: number | null, signal: string | null) => void;
}

/** One process of the bridge program. Splits its output into lines, and ends the process when asked to. */
export class BridgeChild {
  readonly pid: number | undefined;
  /** Resolves when the process has ended and the `exit` handler has been called. */
  readonly gone: Promise<void>;

  private readonly _stdout = new LineSplitter(2 * MAX_LINE_BYTES, MAX_LINE_BYTES);
  private readonly _stderr = new LineSplitter(STDERR_LIMIT, STDERR_LIMIT / 2);
  private readonly _exit: (code: number | null, signal: string | null) => void;
  private _endLimit = () => {};
  private _ending: "no" | "asked" | "terminated" = "no";
  private _hasSpoken = false;

  constructor(
    private readonly _process: ChildProcessWithoutNullStreams,
    handlers: ChildHandlers,
  ) {
    this.pid = _process.pid;
    let left: () => void = () => {};
    this.gone = new Promise((resolve) => {
      left = resolve;
    });
    let ended = false;
    this._exit = (code, signal) => {
      if (ended) return;
      ended = true;
      this._endLimit();
      handlers.exit(code, signal);
      left();
    };

    const { stdin, stdout, stderr } = _process;
    // Writing to a program that has closed its input causes an error event, which would throw without a listener.
    stdin.on("error", handlers.stdinError);
    stdout.setEncoding("utf8").on("data", (text: string) => {
      this._hasSpoken = true;
      this._stdout.push(text, handlers.stdout);
    });
    stderr.setEncoding("utf8").on("data", (text: string) => {
      this._hasSpoken = true;
      this._stderr.push(text, handlers.stderr);
    });
    _process.on("error", handlers.error);
    _process.on("exit", this._exit);
  }

  /**
   * Throws if the program's input is closed. A write that fails later isn't reported, because the program then ends
   * anyway.
   */
  write(text: string): void {
    const { stdin } = this._process;
    if (!stdin.writable) throw new Error("bridge input closed");
    stdin.write(text);
  }

  /** Returns true if the program has written anything since the last call. */
  hasSpoken(): boolean {
    const spoke = this._hasSpoken;
    this._hasSpoken = false;
    return spoke;
  }

  /** Asks the program to end. If it doesn't end within some seconds, forces it to end. */
  shutDown(): void {
    if (this._ending !== "no" || this._neverLived()) return;
    this._ending = "asked";
    try {
      this.write(SHUTDOWN_REQUEST);
      this._process.stdin.end();
    } catch {
      // Ignore the error: the program no longer reads its input, so the timer below ends the program.
    }
    this._endLimit = startLimit(SHUTDOWN_WAIT_MS, () => this.terminate());
  }

  terminate(): void {
    if (this._ending === "terminated" || this._neverLived()) return;
    this._ending = "terminated";
    this._endLimit();
    this._process.kill("SIGTERM");
    this._endLimit = startLimit(KILL_DELAY_MS, () => this.kill());
  }

  /** Kills the program at once, so that it never reads what still waits in its input. */
  kill(): void {
    if (this._neverLived()) return;
    this._ending = "terminated";
    this._endLimit();
    this._process.kill("SIGKILL");
    this._process.stdin.destroy();
    this._endLimit = startLimit(EXIT_REPORT_MS, () => this._exit(null, "SIGKILL"));
  }

  /**
   * Returns the end of the program's unfinished lines, for the log. Returns more text than the log shows: a secret is
   * recognised only by the name before it, so this name must not be cut off.
   */
  unfinished(): { stdout: string; stderr: string } {
    return { stdout: this._stdout.rest().slice(-TAIL_CONTEXT), stderr: this._stderr.rest().slice(-TAIL_CONTEXT) };
  }

  /** Returns true if the program could not be started. Such a program never reports its end, so report the end here. */
  private _neverLived(): boolean {
    if (this.pid !== undefined) return false;
    this._exit(null, null);
    return true;
  }
}

import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { startLimit } from "../../page-api/limit";
import { LineSplitter, MAX_LINE_BYTES, SHUTDOWN_REQUEST } from "./bridge-protocol";

/** The answer to the shutdown request, and the time to end after it. */
const SHUTDOWN_WAIT_MS = 2_000 + 5_000;
const KILL_DELAY_MS = 2_000;
/** A killed process is gone at once; when its end isn't reported even so, nobody waits any longer. */
const EXIT_REPORT_MS = 500;

const STDERR_LIMIT = 16_384;
const TAIL_CONTEXT = 4_000;

export interface ChildHandlers {
  stdout: (line: string) => void;
  stderr: (line: string) => void;
  stdinError: (error: Error) => void;
  /** The program can't be started, or can't be signalled. */
  error: (error: Error) => void;
  /** Once, when the process has ended. */
  exit: (code: number | null, signal: string | null) => void;
}

/** One run of the bridge program, with its streams cut into lines and the timers that end it. */
export class BridgeChild {
  readonly pid: number | undefined;
  /** Completes after the `exit` handler ran. */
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
    // Without a listener, writing to a program that closed its input would end in the host's crash net.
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

  /** Throws when the program's input is closed. A write that fails later tells nothing: the program's end will. */
  write(text: string): void {
    const { stdin } = this._process;
    if (!stdin.writable) throw new Error("bridge input closed");
    stdin.write(text);
  }

  /** Whether the program wrote anything since this was asked last. */
  hasSpoken(): boolean {
    const spoke = this._hasSpoken;
    this._hasSpoken = false;
    return spoke;
  }

  /** Asks the program to end, and makes it end when it doesn't. */
  shutDown(): void {
    if (this._ending !== "no" || this._neverLived()) return;
    this._ending = "asked";
    try {
      this.write(SHUTDOWN_REQUEST);
      this._process.stdin.end();
    } catch {
      // It reads nothing any more; the signals below end it.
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

  /** Ends the program where it stands: what waits in its input is never read. */
  kill(): void {
    if (this._neverLived()) return;
    this._ending = "terminated";
    this._endLimit();
    this._process.kill("SIGKILL");
    this._process.stdin.destroy();
    this._endLimit = startLimit(EXIT_REPORT_MS, () => this._exit(null, "SIGKILL"));
  }

  /** The unfinished lines, long enough that a secret's name still stands before its value. */
  unfinished(): { stdout: string; stderr: string } {
    return { stdout: this._stdout.rest().slice(-TAIL_CONTEXT), stderr: this._stderr.rest().slice(-TAIL_CONTEXT) };
  }

  /** A program that could not be started reports an error but never an exit. */
  private _neverLived(): boolean {
    if (this.pid !== undefined) return false;
    this._exit(null, null);
    return true;
  }
}

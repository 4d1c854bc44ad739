import type { LifecycleResult } from "../../../page-api/types";

/** Runs once at a time: whoever asks for it meanwhile joins. */
class Operation {
  private _result: Promise<LifecycleResult> | null = null;
  private _isRunning = false;

  get isRunning(): boolean {
    return this._isRunning;
  }

  run(work: () => Promise<LifecycleResult>): Promise<LifecycleResult> {
    if (this._result) return this._result;
    // Set first: the manager announces its new state at once, and the page may answer that with a start.
    this._isRunning = true;
    this._result = work().finally(() => {
      this._isRunning = false;
      this._result = null;
    });
    return this._result;
  }

  /** Waits for the one that runs by then, if any, whatever comes of it. */
  async ended(): Promise<void> {
    await this._result?.catch(() => {});
  }
}

/**
 * What is being done to the bridge. No two operations get in each other's way because each one reads and sets this
 * before its first wait.
 */
export class BridgeOperations {
  readonly start = new Operation();
  readonly stop = new Operation();
  readonly updateRestart = new Operation();
  /** While it is set, nothing starts the bridge again. Only a failed update takes it back. */
  shutdown: Promise<void> | null = null;
  isQuitting = false;
  private _ends = 0;

  /** Why nothing may start the bridge now. */
  refusal(): string | null {
    if (this.shutdown) return "terminal_shutdown";
    if (this.stop.isRunning) return "stop_inflight";
    return this.updateRestart.isRunning ? "update_restart_inflight" : null;
  }

  /** A sign-out or a shutdown: nobody wants back what was on its way until now. */
  noteEnd(): void {
    this._ends += 1;
  }

  /** Answers, whenever it is asked, whether a sign-out or a shutdown has begun since. */
  watchForEnd(): () => boolean {
    const before = this._ends;
    return () => this._ends !== before;
  }
}

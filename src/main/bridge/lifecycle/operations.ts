import type { LifecycleResult } from "../../../page-api/types";

/** An operation that runs only once at a time. A call during the operation gets the same result. */
class Operation {
  private _result: Promise<LifecycleResult> | null = null;
  private _isRunning = false;

  get isRunning(): boolean {
    return this._isRunning;
  }

  run(work: () => Promise<LifecycleResult>): Promise<LifecycleResult> {
    if (this._result) return this._result;
    // Set this before calling `work`, because the bridge can report a new state during this call. If the page then asks
    // to start the bridge, that request must see that an operation is running.
    this._isRunning = true;
    this._result = work().finally(() => {
      this._isRunning = false;
      this._result = null;
    });
    return this._result;
  }

  /** Waits for the end of the running operation, if there is one. Ignores its result. */
  async ended(): Promise<void> {
    await this._result?.catch(() => {});
  }
}

/**
 * The operations on the bridge that are running now. Each operation checks and sets these fields before its first
 * `await`, so that no two operations can conflict.
 */
export class BridgeOperations {
  readonly start = new Operation();
  readonly stop = new Operation();
  readonly updateRestart = new Operation();
  /**
   * Set while the terminal shuts down, so that nothing starts the bridge again. Only a failed update clears this field.
   */
  shutdown: Promise<void> | null = null;
  isQuitting = false;
  private _ends = 0;

  /** Returns the reason why nothing may start the bridge now, or null. */
  refusal(): string | null {
    if (this.shutdown) return "terminal_shutdown";
    if (this.stop.isRunning) return "stop_inflight";
    return this.updateRestart.isRunning ? "update_restart_inflight" : null;
  }

  /** Call at a sign-out or a shutdown, so that no operation that began earlier starts the bridge again. */
  noteEnd(): void {
    this._ends += 1;
  }

  /** Returns a function that returns true if a sign-out or a shutdown has begun since this call. */
  watchForEnd(): () => boolean {
    const before = this._ends;
    return () => this._ends !== before;
  }
}

import type { BridgeConnection, BridgeLifecycleState, BridgeStatusSnapshot } from "../../page-api/types";
import { withoutLife } from "./bridge-snapshot";

/**
 * After a restart, the bridge reports its accounts one by one. Accounts from before the restart are removed if they are
 * still missing this long after the first report.
 */
const NAMED_WITHIN_MS = 30_000;

/** The last status of the bridge and its accounts. The status is kept when the program that sent it ends. */
export class BridgeStatus {
  private _lastStatus: BridgeStatusSnapshot | null = null;
  /** True if `_lastStatus` comes from the bridge program that is running now, not from an earlier run. */
  private _isCurrent = false;
  /**
   * The previous program's accounts that the current program hasn't reported yet, because it loads its accounts one by
   * one.
   */
  private _awaited: readonly BridgeConnection[] = [];
  private _firstStatusAt = 0;

  note(told: BridgeStatusSnapshot): void {
    if (!this._isCurrent) {
      this._awaited = withoutLife(this._known(), "running").connections ?? [];
      this._firstStatusAt = performance.now();
    }
    const named = new Set(told.connections?.map(({ id }) => id));
    this._awaited = this._awaited.filter(({ id }) => !named.has(id));
    this._lastStatus = told;
    this._isCurrent = true;
  }

  noteEnd(): void {
    this._isCurrent = false;
  }

  /**
   * Returns the bridge's last status, or null if there has been none yet. If the bridge has ended since, its accounts
   * are returned as stopped or reconnecting, depending on `state`.
   */
  read(state: BridgeLifecycleState): BridgeStatusSnapshot | null {
    const known = this._known();
    return known && !this._isCurrent ? withoutLife(known, state) : known;
  }

  private _known(): BridgeStatusSnapshot | null {
    const isComing = this._awaited.length > 0 && performance.now() - this._firstStatusAt < NAMED_WITHIN_MS;
    if (!this._lastStatus || !isComing) return this._lastStatus;
    return { ...this._lastStatus, connections: [...(this._lastStatus.connections ?? []), ...this._awaited] };
  }
}

import type { BridgeConnection, BridgeLifecycleState, BridgeStatusSnapshot } from "../../page-api/types";
import { withoutLife } from "./bridge-snapshot";

/** What a program hasn't named by then, it doesn't have. */
const NAMED_WITHIN_MS = 30_000;

/** What is known of the bridge and its accounts. It outlives the program that told it. */
export class BridgeStatus {
  private _told: BridgeStatusSnapshot | null = null;
  /** Whether the program that runs now has told it. */
  private _isCurrent = false;
  /** The accounts of the program before, which this one hasn't named yet: it loads them one after the other. */
  private _awaited: readonly BridgeConnection[] = [];
  private _firstTold = 0;

  note(told: BridgeStatusSnapshot): void {
    if (!this._isCurrent) {
      this._awaited = withoutLife(this._known(), "running").connections ?? [];
      this._firstTold = performance.now();
    }
    const named = new Set(told.connections?.map(({ id }) => id));
    this._awaited = this._awaited.filter(({ id }) => !named.has(id));
    this._told = told;
    this._isCurrent = true;
  }

  noteEnd(): void {
    this._isCurrent = false;
  }

  /** Null until a program has told anything. */
  read(state: BridgeLifecycleState): BridgeStatusSnapshot | null {
    const known = this._known();
    return known && !this._isCurrent ? withoutLife(known, state) : known;
  }

  private _known(): BridgeStatusSnapshot | null {
    const isComing = this._awaited.length > 0 && performance.now() - this._firstTold < NAMED_WITHIN_MS;
    if (!this._told || !isComing) return this._told;
    return { ...this._told, connections: [...(this._told.connections ?? []), ...this._awaited] };
  }
}

import { steadyNow } from "../../state/when";
import { fetchFeedJson } from "../rest/fetch-with-timeout";
import { restMs } from "../rest/rate-limits";

const SPACING_MS = 5000;
const SLOWEST_MS = 30_000;
const TIMEOUT_MS = 10_000;

/**
 * Requests the whole order book to which a channel's changes are applied. The exchanges allow few of these requests, so
 * only one runs at a time, with a pause after each that grows with every failure.
 */
export class WholeBookRequest {
  private readonly _ending = new AbortController();
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private _isAsking = false;
  private _failures = 0;
  /** The earliest time for the next request, by `steadyNow`. */
  private _nextAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly _url: string,
    /**
     * Uses the received book, and applies the changes that had to wait for this book. Returns false if the book is
     * invalid or a change is missing.
     */
    private readonly _take: (answer: unknown) => boolean,
  ) {}

  /**
   * Requests the whole book, unless a request is already running or planned. Call for each change that can't be applied
   * without it.
   */
  ask(): void {
    if (this._ending.signal.aborted || this._isAsking || this._timer !== undefined) return;
    const wait = Math.max(0, this._nextAt - steadyNow(), restMs(this._url));
    this._timer = setTimeout(() => void this._fetch(), wait);
  }

  end(): void {
    this._ending.abort();
    clearTimeout(this._timer);
  }

  private async _fetch(): Promise<void> {
    const { signal } = this._ending;
    const askedAt = steadyNow();
    this._timer = undefined;
    this._isAsking = true;
    const answer = await fetchFeedJson(this._url, signal, TIMEOUT_MS);
    this._isAsking = false;
    if (signal.aborted) return;
    const isJoined = this._take(answer);
    this._failures = isJoined ? 0 : this._failures + 1;
    this._nextAt = askedAt + Math.min(SLOWEST_MS, SPACING_MS * 2 ** Math.max(0, this._failures - 1));
  }
}

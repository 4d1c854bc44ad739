import type { PriceProcess } from "../market";
import { type Book, bookAt } from "../market/book";
import type { Listing } from "../market/listings";
import type { Clock } from "../types";
import { changesOf } from "./levels";

const PUSH_MS = 100;

/** The levels that changed since the last push. Levels that have disappeared have the size 0. */
export interface BookChange extends Book {
  /** The number of the order book's previous state, and of the new one. Both are equal if nothing changed. */
  before: number;
  last: number;
}

/**
 * An order book with a number for each state. Clients use the numbers to combine a snapshot with the updates after it.
 */
export class NumberedBook {
  private readonly followers = new Set<(change: BookChange) => void>();
  private book = emptyBook();
  /** The changes since the last push, and the number of the state that the followers already know. */
  private changes = emptyBook();
  private pushedNumber: number;
  private last: number;
  private endTimer: (() => void) | undefined;

  constructor(
    private readonly market: PriceProcess,
    private readonly clock: Clock,
    private readonly listing: Listing,
    private readonly levels?: number,
    private readonly share?: number,
  ) {
    this.last = clock.now();
    this.pushedNumber = this.last;
  }

  follow(take: (change: BookChange) => void): () => void {
    if (this.followers.size === 0) {
      this.advance();
      this.settle();
    }
    this.followers.add(take);
    this.endTimer ??= this.clock.every(PUSH_MS, () => this.push());
    return () => {
      this.followers.delete(take);
      if (this.followers.size > 0) return;
      this.endTimer?.();
      this.endTimer = undefined;
    };
  }

  /** Returns the order book as it was last calculated. If nobody follows the order book, calculates it first. */
  read(): Book & { last: number } {
    if (this.followers.size === 0) this.advance();
    return { ...this.book, last: this.last };
  }

  /** Returns the current order book, even between two pushes. */
  readNow(): Book & { last: number } {
    this.advance();
    return this.read();
  }

  /**
   * Restarts the sequence numbers at 0, as an exchange may do after maintenance. The next update contains the last old
   * number and the new one.
   */
  renumber(): void {
    this.advance();
    this.last = 0;
  }

  private push(): void {
    this.advance();
    const change = { ...this.changes, before: this.pushedNumber, last: this.last };
    this.settle();
    for (const take of [...this.followers]) take(change);
  }

  private settle(): void {
    this.changes = emptyBook();
    this.pushedNumber = this.last;
  }

  private advance(): void {
    const { market, listing } = this;
    const next = bookAt(market, listing.name, market.nowOf(listing.name), this.levels, this.share);
    for (const side of ["bids", "asks"] as const) {
      const changed = changesOf(this.book[side], next[side]);
      for (const [price, size] of changed) this.changes[side].set(price, size);
      this.last += changed.size;
    }
    this.book = next;
  }
}

const emptyBook = (): Book => ({ bids: new Map(), asks: new Map() });

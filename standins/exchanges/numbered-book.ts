import type { PriceProcess } from "../market";
import { type Book, bookAt } from "../market/book";
import type { Listing } from "../market/listings";
import type { Clock } from "../types";
import { changesOf } from "./levels";

const PUSH_MS = 100;

/** What changed since the push before; a size of 0 for what is gone. */
export interface BookChange extends Book {
  /** The number of the state before, and of this one: the same when nothing changed. */
  before: number;
  last: number;
}

/** One book for all who follow it, numbered so that they can join a whole one with the changes after it. */
export class NumberedBook {
  private readonly followers = new Set<(change: BookChange) => void>();
  private book = emptyBook();
  /** What the followers haven't been told yet, and the number up to which they know it. */
  private changes = emptyBook();
  private told: number;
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
    this.told = this.last;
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

  /** As the followers know it. */
  read(): Book & { last: number } {
    if (this.followers.size === 0) this.advance();
    return { ...this.book, last: this.last };
  }

  /** As it is now, between two pushes. */
  readNow(): Book & { last: number } {
    this.advance();
    return this.read();
  }

  /** Begins to count anew, as an exchange may do after maintenance. The next change tells of both numbers. */
  renumber(): void {
    this.advance();
    this.last = 0;
  }

  private push(): void {
    this.advance();
    const change = { ...this.changes, before: this.told, last: this.last };
    this.settle();
    for (const take of [...this.followers]) take(change);
  }

  private settle(): void {
    this.changes = emptyBook();
    this.told = this.last;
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

import type { Answer } from "../../http";

/** What the exchange or the maker's server refuses, with the code that terminals know. */
export class TradeRefusal extends Error {
  constructor(
    readonly code: string,
    readonly status = 400,
    /** More fields of the answer. */
    readonly more: Record<string, unknown> = {},
  ) {
    super(code);
  }

  get answer(): Answer {
    return { status: this.status, body: { error: this.code, ...this.more } };
  }
}

import type { Answer } from "../../http";

/** Thrown if the exchange or the server rejects a request. The terminal must have an error text for the `code`. */
export class TradeRefusal extends Error {
  constructor(
    readonly code: string,
    readonly status = 400,
    /** More fields for the answer. */
    readonly more: Record<string, unknown> = {},
  ) {
    super(code);
  }

  get answer(): Answer {
    return { status: this.status, body: { error: this.code, ...this.more } };
  }
}

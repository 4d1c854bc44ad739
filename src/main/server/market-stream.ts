import type { Broadcast } from "../broadcast";
import { openStream } from "./event-stream";
import type { SendRequest } from "./http-exchange";

/** Matches a list of instrument ids, separated by commas. */
const INSTRUMENTS = /^[A-Z0-9_]{2,24}(,[A-Z0-9_]{2,24}){0,99}$/;

/** The server's price streams, one for each list of instruments. The page decides when to connect again. */
export class MarketStreams {
  private readonly _ends = new Map<string, () => void>();

  constructor(
    private readonly _broadcast: Broadcast,
    private readonly _send?: SendRequest,
  ) {}

  /** Opens the stream for a list of instruments. Returns false if the list is invalid. */
  start(instruments: unknown): boolean {
    if (typeof instruments !== "string" || !INSTRUMENTS.test(instruments)) return false;
    this.stop(instruments);
    const push = (event: unknown) =>
      this._broadcast("terminal:market:stream-event", { ...(event as object), instruments });
    const end = openStream(
      `/api/market/stream?instruments=${encodeURIComponent(instruments)}`,
      {
        opened: () => push({ type: "opened" }),
        record: push,
        closed: () => {
          this._ends.delete(instruments);
          push({ type: "closed" });
        },
      },
      this._send,
    );
    if (end) this._ends.set(instruments, end);
    return end !== null;
  }

  /** Ends the stream for this list of instruments. Without a list, ends all streams. */
  stop(instruments?: string): void {
    for (const name of instruments === undefined ? [...this._ends.keys()] : [instruments]) {
      this._ends.get(name)?.();
      this._ends.delete(name);
    }
  }
}

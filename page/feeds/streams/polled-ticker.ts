import { isRecord } from "../../../src/page-api/is-record";
import { type Poll, startPoll } from "../../state/poll";
import { SocketStream } from "../lines/socket-stream";
import { bitgetData, bitgetTickerUrl } from "../rest/bitget-rest";
import { fetchFeedJson } from "../rest/fetch-with-timeout";

const TICKER_POLL_MS = 1000;

/** A price stream that can request the price once a second while its socket is silent. */
export abstract class PolledTicker<T> extends SocketStream<T> {
  private _poll: Poll | undefined;

  /**
   * Called with each price that was requested over HTTP. Don't call `heard` here, because `heard` reports that the
   * socket has received data, and these prices didn't come through the socket.
   */
  protected abstract polled(ticker: Record<string, unknown>, requestTime: unknown): void;

  protected startPoll(pair: string, market: "spot" | "futures"): void {
    if (this._poll || this.closedByUser) return;
    const url = bitgetTickerUrl(pair, market);
    this._poll = startPoll({
      everyMs: TICKER_POLL_MS,
      ask: () => fetchFeedJson(url),
      take: (answer) => {
        const ticker = bitgetData(answer)?.[0];
        if (isRecord(answer) && isRecord(ticker) && ticker.symbol === pair) this.polled(ticker, answer.requestTime);
      },
    });
  }

  protected stopPoll(): void {
    this._poll?.end();
    this._poll = undefined;
  }
}

import { isBitgetExchange } from "../../../feeds/catalogue";
import { SharedSources } from "../../../state/shared-sources";
import { awakeNow } from "../../../state/when";
import { MarkStream, type MarkTick } from "./mark-stream";

export type { MarkTick } from "./mark-stream";

const PUBLISH_EVERY_MS = 250;

const feeds = new SharedSources((pair: string) => pair, openFeed);

/**
 * Subscribes to the mark price of a futures pair at Bitget. `listener` gets at most four prices a second, and null
 * while no current price is known, which is always the case for other exchanges.
 */
export function subscribeBitgetMark(
  exchange: string | null | undefined,
  pair: string | null | undefined,
  listener: (tick: MarkTick | null) => void,
): () => void {
  if (exchange && pair && isBitgetExchange(exchange)) return feeds.subscribe(pair, listener);
  listener(null);
  return () => {};
}

function openFeed(pair: string, tell: (tick: MarkTick | null) => void) {
  let latest: MarkTick | null = null;
  let publishedAt = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const publish = () => {
    clearTimeout(timer);
    timer = undefined;
    publishedAt = awakeNow();
    tell(latest);
  };
  tell(null);
  const stream = new MarkStream(pair, (tick) => {
    latest = tick;
    const wait = publishedAt + PUBLISH_EVERY_MS - awakeNow();
    if (tick === null || wait <= 0) publish();
    else timer ??= setTimeout(publish, wait);
  });
  stream.connect();
  return {
    end: () => {
      clearTimeout(timer);
      stream.disconnect();
    },
  };
}

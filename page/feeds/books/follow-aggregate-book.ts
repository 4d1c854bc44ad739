import { isRecord } from "../../../src/page-api/is-record";
import { refusalOf } from "../../../src/page-api/refusal";
import { isPositive } from "../../state/numbers";
import { startPoll } from "../../state/poll";
import { statusOf } from "../../state/server/api-client";
import { marketHistoryApi } from "../../state/server/market-history-routes";
import { steadyNow, worldTime } from "../../state/when";
import { recordedNameOf } from "../base-coin";
import { historySymbolCandidates } from "../catalogue";
import { numberOf } from "../numbers";
import { BOOK_FRAME_MAX_AGE_MS, gesamtbuchStatusAction, parseGesamtbuch } from "./aggregate-book";
import type { BookMaps } from "./book-buckets";

const GESAMTBUCH_POLL_MS = 2000;
const GESAMTBUCH_LIVE_MAX_AGE_MS = 15_000;
const GESAMTBUCH_MINUTE_MODE_MS = 120_000;
const GESAMTBUCH_BANDS_MIN_GAP_MS = 20_000;
const BANDS_REACH_MS = 300_000;

export interface AggregateBook {
  maps: BookMaps;
  ts: number;
  mid: number | null;
  /** How old the book may get. An older one must not be used (see `isFreshBook`). */
  maxAgeMs: number;
}

/** The result that ends the requests: the server has no combined book for the symbol, or the user has no access. */
const OFF = "off";
type Reading = AggregateBook | typeof OFF | null;

/**
 * Calls `onBook` every two seconds with the combined futures order book of all exchanges. While the server has no live
 * book, the last recorded one is used. Returns a function that ends the requests.
 */
export function followAggregateBook(symbol: string, onBook: (book: AggregateBook) => void): () => void {
  const readMinute = minuteReader(symbol);
  let liveAgainAt = Number.NEGATIVE_INFINITY;

  const ask = async (signal: AbortSignal): Promise<Reading> => {
    if (steadyNow() >= liveAgainAt) {
      const live = await readLive(symbol, signal);
      if (live !== "elsewhere") return live;
      liveAgainAt = steadyNow() + GESAMTBUCH_MINUTE_MODE_MS;
    }
    return readMinute(signal);
  };
  const poll = startPoll({
    everyMs: GESAMTBUCH_POLL_MS,
    restsHidden: true,
    ask,
    take: (reading) => {
      if (reading === OFF) poll.end();
      else if (reading) onBook(reading);
    },
  });
  return poll.end;
}

async function readLive(symbol: string, signal: AbortSignal): Promise<Reading | "elsewhere"> {
  try {
    const answer = await marketHistoryApi.gesamtbuchLive(recordedNameOf(symbol), signal);
    return isRecord(answer) && answer.ok === true ? bookOf(answer, GESAMTBUCH_LIVE_MAX_AGE_MS) : "elsewhere";
  } catch (error) {
    const action = gesamtbuchStatusAction(statusOf(error) ?? 0);
    // A firewall also answers with 403, but doesn't know whether this user has access.
    if (action === "aus" && refusalOf(error)) return OFF;
    return action === "ignorieren" ? null : "elsewhere";
  }
}

/**
 * Returns a function that loads the last recorded order book. If the server doesn't know one name of the symbol, the
 * function tries the symbol's other name.
 */
function minuteReader(symbol: string): (signal: AbortSignal) => Promise<Reading> {
  const names = historySymbolCandidates(symbol);
  let nextAt = Number.NEGATIVE_INFINITY;

  return async (signal) => {
    const [name] = names;
    if (!name || steadyNow() < nextAt) return null;
    nextAt = steadyNow() + GESAMTBUCH_BANDS_MIN_GAP_MS;
    try {
      const now = worldTime();
      const from = now - BANDS_REACH_MS;
      const answer = await marketHistoryApi.orderbookBandsQuelle(name, "1m", from, now, "alle-futures", signal);
      const frame = answer?.frames?.at(-1);
      return frame ? bookOf({ ...frame }, BOOK_FRAME_MAX_AGE_MS) : null;
    } catch (error) {
      const status = refusalOf(error)?.status;
      if (status === 400) {
        names.shift();
        nextAt = Number.NEGATIVE_INFINITY;
      }
      return status === 403 || status === 404 || names.length === 0 ? OFF : null;
    }
  };
}

function bookOf(answer: Record<string, unknown>, maxAgeMs: number): AggregateBook | null {
  const maps = parseGesamtbuch(answer);
  const mid = numberOf(answer.mid);
  return maps && { maps, ts: numberOf(answer.ts), mid: isPositive(mid) ? mid : null, maxAgeMs };
}

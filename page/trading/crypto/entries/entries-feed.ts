import { isRecord } from "../../../../src/page-api/is-record";
import { refusalOf } from "../../../../src/page-api/refusal";
import { withNumbers } from "../../../feeds/numbers";
import { startPoll } from "../../../state/poll";
import { soonOrFailed, statusOf } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import type { CryptoEntriesAnswer, EntriesOfSide } from "../../../state/server/crypto-types";
import { SharedSources } from "../../../state/shared-sources";
import { exchangeKey } from "../pair/account-news";

export type EinstiegeStand =
  | { art: "laedt" }
  | { art: "da"; antwort: CryptoEntriesAnswer }
  /** The server doesn't support the request for entries, or no pair is given. */
  | { art: "nicht_verfuegbar" }
  | { art: "fehler"; text: string };

export const LOADING: EinstiegeStand = { art: "laedt" };

export const EINSTIEGE_POLL_MS = 15_000;

interface Wanted {
  exchange: string | null | undefined;
  symbol: string;
}

export const einstiegeFeedKey = (exchange: Wanted["exchange"], symbol: string): string =>
  `${exchangeKey(exchange)}|${symbol}`;

const feeds = new SharedSources(({ exchange, symbol }: Wanted) => einstiegeFeedKey(exchange, symbol), openFeed);

/**
 * Subscribes to the entries of a pair's open positions, which are the fills that opened or enlarged them. The server
 * takes the entries from the exchange's history.
 */
export function subscribeEinstiege(
  exchange: Wanted["exchange"],
  symbol: string | null | undefined,
  listener: (stand: EinstiegeStand) => void,
): () => void {
  if (symbol) return feeds.subscribe({ exchange, symbol }, listener);
  listener({ art: "nicht_verfuegbar" });
  return () => {};
}

export const refreshEinstiege = (exchange: Wanted["exchange"], symbol: string): void =>
  feeds.sourceOf({ exchange, symbol })?.refresh();

function openFeed({ exchange, symbol }: Wanted, tell: (stand: EinstiegeStand) => void) {
  let hasData = false;
  tell(LOADING);
  const poll = startPoll({
    everyMs: EINSTIEGE_POLL_MS,
    // Entries are only displayed, so they needn't be requested while the window is hidden.
    restsHidden: true,
    ask: () => soonOrFailed(cryptoTradeApi.einstiege(symbol, exchange?.trim())).then(readable),
    take: (antwort) => {
      hasData = true;
      tell({ art: "da", antwort });
    },
    failed: (error) => {
      // A server without this route may answer with a web page, so at first the status alone is enough. After the
      // server has sent entries, such a page comes from a gateway, so only the server's own refusal counts.
      const status = hasData ? refusalOf(error)?.status : statusOf(error);
      if (status === 404 || status === 405) {
        hasData = false;
        tell({ art: "nicht_verfuegbar" });
      } else if (!hasData) tell({ art: "fehler", text: String((error as Error | null)?.message ?? error) });
    },
  });
  return { refresh: poll.askNow, end: poll.end };
}

/** Removes invalid entries from the answer, so that the valid ones can still be shown. */
function readable(answer: CryptoEntriesAnswer): CryptoEntriesAnswer {
  if (!isRecord(answer) || !Array.isArray(answer.seiten)) throw new Error("the entries can't be read");
  return { seiten: (answer.seiten as EntriesOfSide[]).filter(isSide).map(readableSide) };
}

const isSide = (side: EntriesOfSide) =>
  isRecord(side) && (side.seite === "long" || side.seite === "short") && Array.isArray(side.einstiege);

function readableSide(told: EntriesOfSide): EntriesOfSide {
  const side = withNumbers(told, ["positionsGroesse", "unerklaert"]);
  const einstiege = side.einstiege
    .filter((entry) => isRecord(entry))
    .map((entry) => withNumbers(entry, ["zeitMs", "preis", "menge", "gebuehr"]))
    .filter(({ zeitMs, preis, menge }) => [zeitMs, preis, menge].every(Number.isFinite));
  return { ...side, unerklaert: side.unerklaert ?? 0, einstiege };
}

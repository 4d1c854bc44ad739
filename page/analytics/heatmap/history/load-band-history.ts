import { isRecord } from "../../../../src/page-api/is-record";
import { numberOf } from "../../../feeds/numbers";
import { isPositive } from "../../../state/numbers";
import { type BandFrame, type BandHistoryRange, parseBandFrame, RESOLUTION_MS } from "./band-frames";
import { readPages } from "./read-pages";

export interface HeatmapHistoryResult {
  outcome: "server" | "error" | "none" | "aborted";
  frames: BandFrame[];
  /** The price step of the server's bands. */
  bucketSize: number | null;
  usedSymbol: string | null;
  coveredFrom: number | null;
}

interface Options {
  /** Possible names of the market at the server, the most likely first. */
  symbols: readonly string[];
  fetchBands(symbol: string, resolution: string, from: number, to: number): Promise<unknown>;
  isAborted(): boolean;
  idle?(): Promise<void>;
  maxPages?: number;
  chunkSize?: number;
}

/**
 * Returns the time up to which a range counts as loaded. If the last received order book is long before the end of the
 * range, the answer may have been incomplete, so the rest is requested once more. If the second answer is empty,
 * nothing was recorded.
 */
export function knownUpTo({ from, to, resolution }: BandHistoryRange, frames: readonly BandFrame[]): number {
  const last = frames.at(-1)?.ts ?? to;
  return last <= from || to - last <= 2 * RESOLUTION_MS[resolution] ? to : last;
}

const NOTHING = { frames: [], bucketSize: null, usedSymbol: null, coveredFrom: null };

/** Loads the recorded order book of the first symbol that has one. Never rejects: a failure is one of the outcomes. */
export async function loadHeatmapHistory(range: BandHistoryRange, options: Options): Promise<HeatmapHistoryResult> {
  const { symbols, fetchBands, isAborted, idle, maxPages = 6, chunkSize = 300 } = options;
  let hasFailed = false;
  for (const usedSymbol of symbols) {
    if (isAborted()) return { outcome: "aborted", ...NOTHING };
    let bucketSize: number | null = null;
    const read = await readPages(range, {
      list: "frames",
      async ask(from, to) {
        const answer = await fetchBands(usedSymbol, range.resolution, from, to);
        if (!isRecord(answer) || answer.ok !== true) return answer;
        // If the answer has no price step, the server has no bands for this symbol.
        if (answer.bucketSize == null) return { ok: true, frames: [] };
        const given = numberOf(answer.bucketSize);
        if (isPositive(given)) bucketSize = given;
        return answer;
      },
      parse: parseBandFrame,
      mostPages: maxPages,
      chunkSize,
      isAborted,
      ...(idle ? { idle } : {}),
    });
    if (!read) return { outcome: "aborted", ...NOTHING };
    if (read.items.length > 0)
      return { outcome: "server", frames: read.items, bucketSize, usedSymbol, coveredFrom: range.from };
    hasFailed ||= read.hasFailed;
  }
  return hasFailed ? { outcome: "error", ...NOTHING } : { outcome: "none", ...NOTHING, coveredFrom: range.from };
}

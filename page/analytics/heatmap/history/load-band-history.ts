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
  /** Names of the market, the most likely first. */
  symbols: readonly string[];
  fetchBands(symbol: string, resolution: string, from: number, to: number): Promise<unknown>;
  isAborted(): boolean;
  idle?(): Promise<void>;
  maxPages?: number;
  chunkSize?: number;
}

/**
 * Up to where a range is known after a load. A page may have failed, or there were too many: what follows the last frame
 * is asked for once more, and when nothing new comes then, nothing was recorded.
 */
export function knownUpTo({ from, to, resolution }: BandHistoryRange, frames: readonly BandFrame[]): number {
  const last = frames.at(-1)?.ts ?? to;
  return last <= from || to - last <= 2 * RESOLUTION_MS[resolution] ? to : last;
}

const NOTHING = { frames: [], bucketSize: null, usedSymbol: null, coveredFrom: null };

/** The recorded book of the first name that has one. Every failure is an outcome: it never rejects. */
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
        // Without a price step the server has no bands of this name.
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

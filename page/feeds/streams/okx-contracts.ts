import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import { OKX_INSTRUMENTS_URL } from "../endpoints";
import { numberOf } from "../numbers";
import { fetchFeedJson } from "../rest/fetch-with-timeout";

const LOAD_TIMEOUT_MS = 10_000;

/** Coins per contract by instrument id; OKX counts swaps in contracts. */
let contractValues: ReadonlyMap<string, number> = new Map();
let loading: Promise<void> | null = null;

/**
 * Loads the table once per run of the page; after a failure the next call tries again. Never rejects. The signal ends
 * only the caller's own wait: others may be waiting for the same answer.
 */
export function ensureOkxContractValues(signal?: AbortSignal): Promise<void> {
  if (contractValues.size > 0 || signal?.aborted) return Promise.resolve();
  loading ??= fetchFeedJson(OKX_INSTRUMENTS_URL, undefined, LOAD_TIMEOUT_MS).then((answer) => {
    contractValues = parseOkxInstruments(answer);
    loading = null;
  });
  const aborted = new Promise<void>((resolve) => signal?.addEventListener("abort", () => resolve(), { once: true }));
  return Promise.race([loading, aborted]);
}

export function parseOkxInstruments(answer: unknown): Map<string, number> {
  const rows = isRecord(answer) && Array.isArray(answer.data) ? answer.data : [];
  return new Map(
    rows.flatMap((row) => {
      const { instId, ctVal } = (row ?? {}) as Record<string, unknown>;
      const value = numberOf(ctVal);
      return typeof instId === "string" && instId && isPositive(value) ? [[instId, value] as const] : [];
    }),
  );
}

/** Null until the exchange has told its list. */
export const isOkxSwap = (instId: string): boolean | null =>
  contractValues.size > 0 ? contractValues.has(instId) : null;

export const okxContractValue = (instId: string): number | null => contractValues.get(instId) ?? null;

/** What one unit of size is worth in coins: 1 on spot, null for a swap whose contract value is not known yet. */
export const contractSizeOf = (instId: string): number | null =>
  instId.endsWith("-SWAP") ? okxContractValue(instId) : 1;

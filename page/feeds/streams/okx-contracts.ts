import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import { OKX_INSTRUMENTS_URL } from "../endpoints";
import { numberOf } from "../numbers";
import { fetchFeedJson } from "../rest/fetch-with-timeout";

const LOAD_TIMEOUT_MS = 10_000;

/** The size of one contract in coins, by instrument id. OKX gives the sizes of swaps in contracts. */
let contractValues: ReadonlyMap<string, number> = new Map();
let loading: Promise<void> | null = null;

/**
 * Loads the contract sizes once for the whole run of the page. After a failure, the next call tries again. Never
 * rejects. The signal ends only this caller's wait, because other callers may need the same answer.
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

/** Returns null while the exchange's list of swaps isn't loaded. */
export const isOkxSwap = (instId: string): boolean | null =>
  contractValues.size > 0 ? contractValues.has(instId) : null;

export const okxContractValue = (instId: string): number | null => contractValues.get(instId) ?? null;

/**
 * Returns how many coins a size of 1 in the exchange's data stands for: 1 coin on the spot market, and the contract
 * size for a swap. Returns null if the contract size isn't known yet.
 */
export const contractSizeOf = (instId: string): number | null =>
  instId.endsWith("-SWAP") ? okxContractValue(instId) : 1;

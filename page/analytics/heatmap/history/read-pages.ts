import { isRecord } from "../../../../src/page-api/is-record";
import type { Span } from "./loaded-spans";

interface Reading<T> {
  /** The name of the list in an answer. */
  list: string;
  ask(from: number, to: number): Promise<unknown>;
  /** Null for what can't be read. */
  parse(raw: unknown): T | null;
  mostPages: number;
  chunkSize: number;
  isAborted(): boolean;
  idle?(): Promise<void>;
}

export interface ReadPages<T> {
  items: T[];
  /** Up to here the answers are complete. */
  readTo: number;
  hasFailed: boolean;
}

/** Reads what the server recorded, page by page, with pauses in which the terminal can answer. Null when aborted. */
export async function readPages<T>({ from, to }: Span, reading: Reading<T>): Promise<ReadPages<T> | null> {
  const { list, ask, parse, mostPages, chunkSize, isAborted, idle = yieldToIdle } = reading;
  const items: T[] = [];
  let cursor = from;
  for (let page = 0; page < mostPages && cursor < to; page++) {
    const answer = await ask(cursor, to).catch(() => null);
    if (isAborted()) return null;
    if (!isRecord(answer) || answer.ok !== true || !Array.isArray(answer[list]))
      return { items, readTo: cursor, hasFailed: true };
    const raw: unknown[] = answer[list];
    for (let start = 0; start < raw.length; start += chunkSize) {
      if (start > 0) await idle();
      if (isAborted()) return null;
      for (const entry of raw.slice(start, start + chunkSize)) {
        const item = parse(entry);
        if (item) items.push(item);
      }
    }
    const last = raw.at(-1);
    const next = isRecord(last) ? Number(last.ts) + 1 : Number.NaN;
    if (answer.truncated !== true || !(next > cursor)) return { items, readTo: to, hasFailed: false };
    cursor = next;
  }
  return { items, readTo: Math.min(cursor, to), hasFailed: false };
}

/** Lets the page draw and answer between two pieces of work. */
export const yieldToIdle = (): Promise<void> =>
  new Promise((resolve) => {
    if (typeof requestIdleCallback === "function") requestIdleCallback(() => resolve(), { timeout: 100 });
    else setTimeout(resolve, 0);
  });

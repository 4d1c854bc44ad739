import { isRecord } from "../../../../src/page-api/is-record";
import type { Span } from "./loaded-spans";

interface Reading<T> {
  /** The name of the field that contains the list in an answer. */
  list: string;
  ask(from: number, to: number): Promise<unknown>;
  /** Returns null if the entry can't be read. */
  parse(raw: unknown): T | null;
  mostPages: number;
  chunkSize: number;
  isAborted(): boolean;
  idle?(): Promise<void>;
}

export interface ReadPages<T> {
  items: T[];
  /** The items are complete up to this time, in ms. */
  readTo: number;
  hasFailed: boolean;
}

/** Reads recorded data page by page, with pauses so that the screen doesn't freeze. Resolves to null if aborted. */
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

/** Resolves when the browser is idle. Await this between two pieces of work, so that the screen doesn't freeze. */
export const yieldToIdle = (): Promise<void> =>
  new Promise((resolve) => {
    if (typeof requestIdleCallback === "function") requestIdleCallback(() => resolve(), { timeout: 100 });
    else setTimeout(resolve, 0);
  });

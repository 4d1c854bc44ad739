/** Tools that keep the log short. They don't write to the log file, but pass each line to an output function. */

import { redactedStart } from "./redact";

/** Notifications that the bridge sends many times a second. */
export const LEISE_METHODEN = ["event.tick", "event.positions", "event.account"] as const;
export type LeiseMethode = (typeof LEISE_METHODEN)[number];

const INTERVAL_MS = 60_000;
const MAX_KEYS = 200;
const COUNTED_LISTS = new Set(["bars", "deals", "ticks"]);

const NEEDLES = LEISE_METHODEN.map((method) => [method, `"method":"${method}"`] as const);

/**
 * If the line contains one of the notifications in `LEISE_METHODEN`, returns the notification's method, otherwise null.
 * Doesn't parse the line, because there are many lines.
 */
export function leiseMethode(line: unknown): LeiseMethode | null {
  if (typeof line !== "string") return null;
  for (const [method, needle] of NEEDLES) if (line.includes(needle)) return method;
  return null;
}

/**
 * Returns the result of a bridge request in a short form for the log. Each long list is replaced by its length, and a
 * string is shortened and its secrets are masked.
 */
export function ergebnisKurz(result: unknown): unknown {
  if (typeof result === "string") return redactedStart(result);
  if (typeof result !== "object" || result === null || Array.isArray(result)) return result;
  const isLong = ([name, value]: [string, unknown]) => COUNTED_LISTS.has(name) && Array.isArray(value);
  const members = Object.entries(result);
  if (!members.some(isLong)) return result;
  return Object.fromEntries(
    members.map((member) => (isLong(member) ? [`${member[0]}_anzahl`, (member[1] as unknown[]).length] : member)),
  );
}

type Output = (line: string) => void;

function writeTo(output: Output, line: string): void {
  try {
    output(line);
  } catch {
    // Ignore the error: a log line that can't be written must not disturb the caller.
  }
}

/** Counts frequent notifications, and writes one line per minute with all counts. */
export class LeiseZaehler {
  private readonly _counts = new Map<string, number>();
  private _since = 0;
  private _timer: NodeJS.Timeout | null = null;

  constructor(private readonly _output: Output) {}

  merke(method: string): boolean {
    if (!LEISE_METHODEN.includes(method as LeiseMethode)) return false;
    if (this._counts.size === 0) this._since = Date.now();
    this._counts.set(method, (this._counts.get(method) ?? 0) + 1);
    this._timer ??= setTimeout(() => {
      this._timer = null;
      this.flush();
    }, INTERVAL_MS).unref();
    return true;
  }

  flush(): string | null {
    if (this._timer) clearTimeout(this._timer);
    this._timer = null;
    if (this._counts.size === 0) return null;
    const seconds = Math.max(0, Math.round((Date.now() - this._since) / 1000));
    const parts = LEISE_METHODEN.filter((method) => this._counts.has(method)).map(
      (method) => `${method.slice("event.".length)}=${this._counts.get(method)}`,
    );
    this._counts.clear();
    const line = `leise ${parts.join(" ")} (${seconds} s)`;
    writeTo(this._output, line);
    return line;
  }
}

/** Writes a line at once. Repetitions in the following minute are counted and written as one line. */
export class WiederholDrossel {
  private readonly _open = new Map<string, { count: number; line: string; timer: NodeJS.Timeout }>();

  constructor(private readonly _output: Output) {}

  melde(key: string, line: string): boolean {
    if (typeof key !== "string" || key === "") return false;
    const entry = this._open.get(key);
    if (entry) {
      entry.count += 1;
      entry.line = line;
      return false;
    }
    if (this._open.size < MAX_KEYS) {
      const timer = setTimeout(() => this._end(key), INTERVAL_MS).unref();
      this._open.set(key, { count: 1, line, timer });
    }
    writeTo(this._output, line);
    return true;
  }

  flush(): void {
    for (const key of [...this._open.keys()]) this._end(key);
  }

  private _end(key: string): void {
    const entry = this._open.get(key);
    if (!entry) return;
    clearTimeout(entry.timer);
    this._open.delete(key);
    if (entry.count > 1) writeTo(this._output, `${entry.line} (×${entry.count} in 60 s)`);
  }
}

import type { Answer } from "../http";

const MINUTE = 60_000;
const PER_MINUTE = 6000;
/** An address is banned after more than this many rejected requests in a minute. */
const PATIENCE = 10;
const BAN_MS = 2 * MINUTE;

/**
 * Binance's request limit for one IP address: each request has a weight, and the sum of the weights per minute is
 * limited. The minutes are counted in real time, even if a test changes the simulated time.
 */
export class Allowance {
  private minute = 0;
  private used = 0;
  private refused = 0;
  private bannedUntil = 0;

  /** Counts a request. Returns the rejection if the limit is exceeded, otherwise undefined. */
  refuse(weight: number): Answer | undefined {
    const now = Date.now();
    const minute = Math.floor(now / MINUTE);
    if (minute !== this.minute) Object.assign(this, { minute, used: 0, refused: 0 });
    if (now < this.bannedUntil) return refusal(418, "Way too much request weight used; IP banned.", this.bannedUntil);
    this.used += weight;
    if (this.used <= PER_MINUTE) return undefined;
    this.refused += 1;
    if (this.refused > PATIENCE) this.bannedUntil = now + BAN_MS;
    return refusal(429, "Too much request weight used.", (minute + 1) * MINUTE);
  }
}

/** Bitget's request limit for one IP address: each route answers only a certain number of requests per second. */
export class RouteAllowance {
  private readonly asked = new Map<string, number[]>();

  constructor(private readonly perSecond: number) {}

  /** Counts a request. Returns false if the limit is exceeded. */
  allows(path: string): boolean {
    const now = Date.now();
    const recent = (this.asked.get(path) ?? []).filter((time) => now - time < 1000);
    const isAllowed = recent.length < this.perSecond;
    this.asked.set(path, isAllowed ? [...recent, now] : recent);
    return isAllowed;
  }
}

const refusal = (status: number, msg: string, until: number): Answer => ({
  status,
  headers: { "Retry-After": String(Math.ceil((until - Date.now()) / 1000)) },
  body: { code: -1003, msg },
});

export function weightOf(path: string, query: URLSearchParams): number {
  if (path !== "/api/v3/depth") return 2;
  const limit = Number(query.get("limit") ?? 100);
  return limit > 1000 ? 250 : limit > 500 ? 50 : limit > 100 ? 25 : 5;
}

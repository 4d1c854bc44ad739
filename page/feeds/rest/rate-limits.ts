import { HOSTS } from "../../../src/page-api/hosts";
import { steadyNow, worldTime } from "../../state/when";
import { numberOf } from "../numbers";

const RATE_LIMIT_MS = 60_000;
/** Binance bans clients that ignore a 429. The first ban takes 2 minutes, later ones up to days. */
const BAN_MS = 120_000;
/**
 * The addresses of Bitget's current prices. Bitget limits these requests per second, so after a refusal with the status
 * 429, a pause of one second is enough. A longer pause would be risky, because positions and stops are watched with
 * these prices.
 */
const BITGET_PRICES = /^\/api\/v2\/(spot|mix)\/market\/tickers?$/;
const PRICE_PAUSE_MS = 1000;

/** For each rate limit (see `allowanceOf`): when requests are allowed again, by `steadyNow`. */
const restsUntil = new Map<string, number>();

/** Returns for how many ms no request may be sent to this address. */
export const restMs = (url: string): number => Math.max(0, (restsUntil.get(allowanceOf(url)) ?? 0) - steadyNow());

/**
 * Call for each answer that reports an error, by its status or only by a code in its body. Stores for how long to send
 * no more requests: at least our own minimum, or longer if the exchange's Retry-After header demands it.
 */
export function heedRefusal(url: string, status: number, headers?: Headers): void {
  const text = headers?.get("Retry-After") ?? "";
  const seconds = numberOf(text);
  const asked = Number.isFinite(seconds) ? seconds * 1000 : Date.parse(text) - worldTime();
  const ms = Math.max(leastPause(url, status), asked || 0, restMs(url));
  if (ms > 0) restsUntil.set(allowanceOf(url), steadyNow() + ms);
}

function leastPause(url: string, status: number): number {
  if (status === 418) return BAN_MS;
  if (status !== 429) return 0;
  return BITGET_PRICES.test(new URL(url).pathname) ? PRICE_PAUSE_MS : RATE_LIMIT_MS;
}

/** Returns which limit a request counts for. Binance has one limit for all requests, others have one for each route. */
function allowanceOf(url: string): string {
  const { host, pathname } = new URL(url);
  return host === HOSTS.binanceRest ? host : host + pathname;
}

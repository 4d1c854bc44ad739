import { HOSTS } from "../../../src/page-api/hosts";
import { steadyNow, worldTime } from "../../state/when";
import { numberOf } from "../numbers";

const RATE_LIMIT_MS = 60_000;
/** Binance's answer to who asked on after a 429. The shortest of its bans, which grow to days. */
const BAN_MS = 120_000;
/** Bitget counts its prices by the second, and positions and stops are guarded by them. */
const BITGET_PRICES = /^\/api\/v2\/(spot|mix)\/market\/tickers?$/;
const PRICE_PAUSE_MS = 1000;

/** Moments of `steadyNow`, by allowance. */
const restsUntil = new Map<string, number>();

/** For how long nothing may be asked there. */
export const restMs = (url: string): number => Math.max(0, (restsUntil.get(allowanceOf(url)) ?? 0) - steadyNow());

/**
 * Takes note of an answer that was no success, or that says so only by its code. The pause is at least our own, longer when
 * the exchange asks for it in seconds or until a date.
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

/** Binance counts all requests together, the others each route by itself. */
function allowanceOf(url: string): string {
  const { host, pathname } = new URL(url);
  return host === HOSTS.binanceRest ? host : host + pathname;
}

import { HOSTS } from "../../../src/page-api/hosts";
import { steadyNow } from "../../state/steady-clock";
import { numberOf } from "../numbers";

export const RATE_LIMIT_MS = 60_000;
/** Binance's answer to who asked on after a 429. The shortest of its bans, which grow to days. */
const BAN_MS = 120_000;
const LEAST_MS: Readonly<Record<number, number>> = { 418: BAN_MS, 429: RATE_LIMIT_MS };

/** Moments of `steadyNow`, by allowance. */
const restsUntil = new Map<string, number>();

/** For how long nothing may be asked there. */
export const restMs = (url: string): number => Math.max(0, (restsUntil.get(allowanceOf(url)) ?? 0) - steadyNow());

export function rest(url: string, ms: number): void {
  restsUntil.set(allowanceOf(url), steadyNow() + Math.max(ms, restMs(url)));
}

/** At least our own pause, longer when the exchange asks for it in seconds or until a date. */
export function heedRefusal(url: string, { status, headers }: Response): void {
  const text = headers.get("Retry-After") ?? "";
  const seconds = numberOf(text);
  const asked = Number.isFinite(seconds) ? seconds * 1000 : Date.parse(text) - Date.now();
  const ms = Math.max(LEAST_MS[status] ?? 0, asked || 0);
  if (ms > 0) rest(url, ms);
}

/** Binance counts all requests together, the others each route by itself. */
function allowanceOf(url: string): string {
  const { host, pathname } = new URL(url);
  return host === HOSTS.binanceRest ? host : host + pathname;
}

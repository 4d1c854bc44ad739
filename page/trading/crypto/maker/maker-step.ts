import { plainNumber } from "../../../ui/decimal";
import { clientOidOf } from "../client-oid";
import type { FollowSettings, MakerAction, MakerSide } from "./run-types";

export type MakerDecision =
  | { art: "aufgeben"; grund: "zeit" | "abstand" }
  | { art: "setzen"; preis: number }
  | { art: "verschieben"; preis: number }
  | { art: "warten" };

interface FollowState extends Pick<FollowSettings, "geduldSek" | "maxAbstandProzent" | "minAbstandMs"> {
  jetztMs: number;
  startMs: number;
  startPreis: number;
  /** 0 if the price isn't known. */
  aktuellerPreis: number;
  orderPreis: number | null;
  /** The side of the order, not of the position: "long" buys, and "short" sells. */
  seite: MakerSide;
  tick: number;
  letzteAnpassungMs: number;
}

/** Returns what to do with the order now. The order should be `n` price steps away from the market price. */
export function makerStep(state: FollowState, n: number): MakerDecision {
  const { jetztMs, startMs, geduldSek, maxAbstandProzent, startPreis, aktuellerPreis, orderPreis, seite, tick } = state;
  if (geduldSek > 0 && jetztMs - startMs >= geduldSek * 1000) return { art: "aufgeben", grund: "zeit" };
  // If the current price isn't known, the run goes on, because the price may not have moved too far away.
  const isFar = (max: number) => aktuellerPreis > 0 && adverseMovePercent(seite, startPreis, aktuellerPreis) >= max;
  if (maxAbstandProzent && maxAbstandProzent > 0 && isFar(maxAbstandProzent))
    return { art: "aufgeben", grund: "abstand" };
  const target = makerTargetPrice(seite, aktuellerPreis, tick, n);
  if (target === null) return { art: "warten" };
  if (orderPreis === null) return { art: "setzen", preis: target };
  if (jetztMs - state.letzteAnpassungMs < state.minAbstandMs) return { art: "warten" };
  return Math.abs(target - orderPreis) >= tick / 2 ? { art: "verschieben", preis: target } : { art: "warten" };
}

/** Returns the side of the order. Closing a long position sells, and closing a short position buys. */
export function makerOrderSide(seite: MakerSide, aktion: MakerAction): MakerSide {
  if (aktion === "open") return seite;
  return seite === "long" ? "short" : "long";
}

/** Returns a price `n` steps away from the market, at which the order isn't filled at once. Null if there is none. */
export function makerTargetPrice(seite: MakerSide, price: number, tick: number, n: number): number | null {
  if (!(price > 0 && tick > 0) || !Number.isFinite(price) || !Number.isFinite(tick)) return null;
  const distance = Math.max(1, Math.round(n)) * tick;
  const raw = seite === "long" ? price - distance : price + distance;
  if (!(raw > 0)) return null;
  const steps = Number((raw / tick).toFixed(6));
  const onGrid = (seite === "long" ? Math.floor(steps) : Math.ceil(steps)) * tick;
  const target = Number(onGrid.toFixed(Math.max(0, Math.ceil(-Math.log10(tick)) + 1)));
  return target > 0 ? target : null;
}

/** Returns by how many percent the price has got worse since the start: higher for a buy order, lower for a sale. */
export function adverseMovePercent(seite: MakerSide, start: number, current: number): number {
  if (!(start > 0)) return 0;
  return ((seite === "long" ? current - start : start - current) / start) * 100;
}

const REJECTION_WORDS = ["post_only", "post only", "postonly", "immediately match", "would take", "taker"];

/** Returns true if the exchange rejected a post-only order because the market would have filled it at once. */
export const isPostOnlyRejection = (text: string): boolean =>
  REJECTION_WORDS.some((word) => text.toLowerCase().includes(word));

export function formatOrderSize(amount: number): string {
  if (!Number.isFinite(amount) || amount <= 0) return "0";
  return plainNumber(Number(amount.toFixed(8)));
}

/** Returns the client order id of the futures order that is sent to the server with the idempotency key `key`. */
export const makerClientOid = (key: string): string => clientOidOf("futures", key);

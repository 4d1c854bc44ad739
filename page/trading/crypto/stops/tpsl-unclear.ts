import { AuthStore } from "../../../state/server/auth-store";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import { isRecord } from "../../../state/storage/create-store";
import { readJson, writeText } from "../../../state/storage/local-storage";
import { TPSL_UNCLEAR_PREFIX } from "../../../state/storage/user-keys";

/** A stop or target that was sent, and of which nobody knows whether the exchange has it. */
export interface TpslUnclearRecord {
  /** Under which it was sent, and must be sent again. */
  key: string;
  triggerPrice: number;
  pctStr: string;
  sizeStr: string;
  triggerPriceStr: string;
  /** Of the position that it was for. */
  cTime?: CryptoPosition["cTime"];
}

export interface TpslPlace {
  exchange: string | null | undefined;
  symbol: string;
  position: Pick<CryptoPosition, "holdSide" | "cTime">;
  kind: "tp" | "sl";
}

/** For when the storage has no room. */
const inMemory = new Map<string, TpslUnclearRecord>();

AuthStore.subscribe((user, last) => user.userId !== last.userId && inMemory.clear());

/** What was to protect an earlier position has nothing to do with this one: it is forgotten. */
export function readUnclear(place: TpslPlace): TpslUnclearRecord | null {
  const key = keyOf(place);
  const stored = readJson(key);
  const record = isUnclearRecord(stored) ? stored : inMemory.get(key);
  if (!record) return null;
  const { cTime } = place.position;
  if (record.cTime === undefined || cTime === undefined || String(record.cTime) === String(cTime)) return record;
  forgetUnclear(place);
  return null;
}

export function noteUnclear(place: TpslPlace, record: TpslUnclearRecord): void {
  const { cTime } = place.position;
  const full = { ...record, ...(cTime === undefined ? {} : { cTime }) };
  inMemory.set(keyOf(place), full);
  writeText(keyOf(place), JSON.stringify(full));
}

export function forgetUnclear(place: TpslPlace): void {
  inMemory.delete(keyOf(place));
  writeText(keyOf(place), null);
}

const keyOf = ({ exchange, symbol, position, kind }: TpslPlace) =>
  `${TPSL_UNCLEAR_PREFIX}${exchange ?? ""}|${symbol}|${position.holdSide}|${kind}`;

const isUnclearRecord = (value: unknown): value is TpslUnclearRecord =>
  isRecord(value) &&
  typeof value.key === "string" &&
  value.key !== "" &&
  typeof value.sizeStr === "string" &&
  typeof value.triggerPriceStr === "string";

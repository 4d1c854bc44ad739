import { isRecord } from "../../../../src/page-api/is-record";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { readJson, writeText } from "../../../state/storage/local-storage";
import { isOpenedWith } from "../positions/position-figures";

/** A stop or target that was sent, without a clear answer whether the exchange has it. */
export interface TpslUnclearRecord {
  /** The key of the request. It must be used again, so that a repeated request doesn't create a second stop. */
  key: string;
  triggerPrice: number;
  pctStr: string;
  sizeStr: string;
  triggerPriceStr: string;
  /** When the position was opened, as given by the exchange. */
  cTime?: CryptoPosition["cTime"];
}

export interface TpslPlace {
  exchange: string | null | undefined;
  symbol: string;
  position: Pick<CryptoPosition, "holdSide" | "cTime">;
  kind: "tp" | "sl";
}

type RecordPlace = Omit<TpslPlace, "position"> & { position: Pick<CryptoPosition, "holdSide"> };

/** The same records as in the storage. They are also kept in memory, because writing fails if the storage is full. */
const inMemory = new Map<string, TpslUnclearRecord>();

/**
 * Returns the position's stop or target that was sent without a clear answer, or null if there is none. If the record
 * is for an earlier position, deletes the record and returns null.
 */
export function readUnclear(place: TpslPlace): TpslUnclearRecord | null {
  const record = recordAt(place);
  if (!record) return null;
  if (isOpenedWith(record, place.position)) return record;
  forgetUnclear(place);
  return null;
}

export function noteUnclear(place: TpslPlace, record: TpslUnclearRecord): void {
  const { cTime } = place.position;
  const full = { ...record, ...(cTime === undefined ? {} : { cTime }) };
  inMemory.set(keyOf(place), full);
  writeText(keyOf(place), JSON.stringify(full));
}

export function forgetUnclear(place: RecordPlace): void {
  inMemory.delete(keyOf(place));
  writeText(keyOf(place), null);
}

/**
 * Call for each stop and target that the exchange lists. If `plan` has the price and size of a request without a clear
 * answer, the exchange has received that request. So the record of the request is deleted, and the user can send
 * another stop or target.
 */
export function settleUnclear(plan: PositionTpslPlan, kind: TpslPlace["kind"], exchange: TpslPlace["exchange"]): void {
  const place = { exchange, symbol: plan.symbol, position: plan, kind };
  const record = recordAt(place);
  if (!record || Number(record.triggerPriceStr) !== plan.triggerPrice) return;
  if (!plan.size || Number(record.sizeStr) === plan.size) forgetUnclear(place);
}

function recordAt(place: RecordPlace): TpslUnclearRecord | undefined {
  const stored = readJson(keyOf(place));
  return isUnclearRecord(stored) ? stored : inMemory.get(keyOf(place));
}

const keyOf = ({ exchange, symbol, position, kind }: RecordPlace) =>
  `tpsl-unclear:${exchange ?? ""}|${symbol}|${position.holdSide}|${kind}` as const;

const isUnclearRecord = (value: unknown): value is TpslUnclearRecord =>
  isRecord(value) &&
  typeof value.key === "string" &&
  value.key !== "" &&
  typeof value.sizeStr === "string" &&
  typeof value.triggerPriceStr === "string";

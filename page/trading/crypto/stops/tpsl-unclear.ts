import { isRecord } from "../../../../src/page-api/is-record";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import { readJson, writeText } from "../../../state/storage/local-storage";
import { isOpenedWith } from "../positions/position-figures";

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

type RecordPlace = Omit<TpslPlace, "position"> & { position: Pick<CryptoPosition, "holdSide"> };

/** For when the storage has no room. */
const inMemory = new Map<string, TpslUnclearRecord>();

/** What was to protect an earlier position has nothing to do with this one: it is forgotten. */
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

/** The exchange has it: the next stop or target is another one, and must not be taken for a second try. */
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

import type { PriceLine } from "../../../chart/price-line";
import { sltpLineLabel } from "../../../chart/price-lines/texts";
import type { CryptoPosition, PositionTpslPlan } from "../../../state/server/crypto-types";
import type { Lookup } from "../../../texts";
import { formatProfit } from "../../../ui";
import { formatCryptoPrice } from "../../crypto/figures";
import { profitLoss } from "../../crypto/order-rules";
import { kindOfPlan, matchPositionForPlan } from "../../crypto/stops/tpsl-plans";

type Kind = "sl" | "tp";

/** A stop or target that the user is placing. The exchange doesn't have it yet. */
export interface DraftLevel {
  kind: Kind;
  holdSide: "long" | "short";
  price: number;
}

export const DRAFT_ID = "tpsl-draft";

export interface TpslLinesInput {
  /** The positions that the stops and targets belong to. */
  positions: readonly CryptoPosition[];
  /** The stops and targets at the exchange. Undefined until they are loaded, and null if the exchange offers none. */
  plans: readonly PositionTpslPlan[] | null | undefined;
  draft: DraftLevel | null;
  /** The new prices of the stops and targets that the user is dragging, by `orderId`. */
  previews: Readonly<Record<string, number>>;
  /** False if the exchange's price steps for the pair are unknown. Then stops and targets can't be moved. */
  hasRule: boolean;
  isBusy(orderId: string): boolean;
  digits: number;
  t: Lookup;
  /** `id` is the `orderId` of a stop or target, or `DRAFT_ID`. The same applies to the next two functions. */
  onDrag(id: string, price: number): void;
  onDragEnd(id: string, price: number): void;
  onRemove(id: string): void;
}

/** Returns the lines for the stops and targets of a pair's positions. */
export function tpslLines(input: TpslLinesInput): PriceLine[] {
  const { positions, plans, draft } = input;
  const lines = plans
    ? plans.flatMap((plan) => planLine(plan, input))
    : positions.flatMap((each) => ownExits(each, input));
  const drafted = draft && positions.find(({ holdSide }) => holdSide === draft.holdSide);
  if (!draft || !drafted) return lines;
  const { kind, price } = draft;
  const text = `? ${priced(price, drafted, drafted.size, input)}`;
  return [
    ...lines,
    { ...level(DRAFT_ID, kind, price, drafted, text, input), ...hands(DRAFT_ID, input), source: "draft" },
  ];
}

function planLine(plan: PositionTpslPlan, input: TpslLinesInput): PriceLine[] {
  const position = matchPositionForPlan(plan, input.positions);
  if (!position) return [];
  const { orderId: id, size: planned = 0, triggerType } = plan;
  const price = input.previews[id] ?? plan.triggerPrice;
  const size = planned > 0 ? planned : position.size;
  const isPart = size < position.size;
  const followsIndex = triggerType === "index_price";
  const text = [
    priced(price, position, Math.min(size, position.size), input),
    isPart && `${Math.round((size / position.size) * 100)}%`,
    followsIndex && "Index",
  ];
  const line = level(id, kindOfPlan(plan), price, position, text.filter(Boolean).join(" · "), input);
  if (input.isBusy(id)) return [line];
  const { onRemove, ...drag } = hands(id, input);
  return [{ ...line, onRemove, confirmRemove: true, ...(input.hasRule && !followsIndex && drag) }];
}

/** Returns the stop and target from the position's own data. Used if there is no separate list of stops and targets. */
function ownExits(position: CryptoPosition, input: TpslLinesInput): PriceLine[] {
  const { symbol, holdSide, stopLoss = 0, takeProfit = 0, size } = position;
  const lineAt = (kind: Kind, price: number) =>
    price > 0
      ? [level(`${symbol}-${holdSide}-${kind}`, kind, price, position, priced(price, position, size, input), input)]
      : [];
  return [...lineAt("sl", stopLoss), ...lineAt("tp", takeProfit)];
}

function level(
  id: string,
  kind: Kind,
  price: number,
  { holdSide }: CryptoPosition,
  text: string,
  { positions, t }: TpslLinesInput,
): PriceLine {
  const label = sltpLineLabel(kind, holdSide, isHedged(positions), text, (side) => t(`trade.sltp.${side}`));
  return { id: `crypto-${kind}-${id}`, price, kind, source: "position", draggable: false, label, exactLabel: true };
}

const hands = (id: string, { onDrag, onDragEnd, onRemove }: TpslLinesInput) => ({
  draggable: true,
  onDrag: (price: number) => onDrag(id, price),
  onDragEnd: (price: number) => onDragEnd(id, price),
  onRemove: () => onRemove(id),
});

const isHedged = (positions: readonly CryptoPosition[]) =>
  (["long", "short"] as const).every((side) => positions.some(({ holdSide, size }) => holdSide === side && size > 0));

function priced(price: number, position: CryptoPosition, quantity: number, { digits }: TpslLinesInput): string {
  const result = profitLoss(price, position.openPriceAvg, quantity, position.holdSide);
  return `${formatCryptoPrice(price, digits)}${result === null ? "" : ` · ${formatProfit(result)} USDT`}`;
}

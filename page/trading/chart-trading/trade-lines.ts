import type { LineGroups } from "../../chart/line-groups";
import type { PriceLine } from "../../chart/price-line";
import { t } from "../../texts";
import { plainNumber } from "../../ui";
import { formatCryptoPrice } from "../crypto/figures";
import { type ChartOrderLine, type ChartPlanLine, type HoldSide, openSize } from "../crypto/orders/order-lines";
import { kaufText, sideText } from "./actions";
import type { ChartOrderDraft } from "./drafts";
import type { ChartMarket } from "./market-reads";

export interface TradeLinesInput {
  market: ChartMarket;
  draft: ChartOrderDraft | null;
  /** The type that the draft's order must have at its price. Null while the market price is unknown. */
  draftKind: "limit" | "stop" | null;
  /** The line that the user is dragging, and its current price. */
  moved: { id: string; price: number } | null;
  /** The prices of the maker runs' orders, by side. A maker run is a limit order that follows the price. */
  makerPrices: Readonly<Record<HoldSide, number | null>>;
  isBusy: boolean;
  /** Returns true if the order belongs to a maker run, which moves the order when the market price changes. */
  isOfRun(line: ChartOrderLine): boolean;
  onMove(id: string, price: number): void;
  onMoved(line: ChartOrderLine | ChartPlanLine, price: number): void;
  onRemove(line: ChartOrderLine | ChartPlanLine): void;
  onDraftMove(price: number): void;
  onDraftRemove(): void;
}

export function tradeLines(input: TradeLinesInput): LineGroups {
  const { market, draft, makerPrices } = input;
  const maker = (["long", "short"] as const).flatMap((side): PriceLine[] => {
    const price = makerPrices[side];
    const label = `~MAKER ${sideText(side)}`;
    return price && price > 0
      ? [{ id: `maker-${side}`, price, kind: "maker", source: "plan", draggable: false, label, exactLabel: true }]
      : [];
  });
  const ordered = (lines: typeof market.orders | typeof market.plans, isOld: boolean) =>
    lines.map((line) => ({ ...orderLine(line, input), ...(isOld && OLD) }));
  const orders = [...ordered(market.orders, market.bestand !== "ok"), ...ordered(market.plans, market.isPlansUnknown)];
  return { futuresOrders: [...orders, ...maker], draft: draft ? [draftLine(draft, input)] : [] };
}

/** Used while the orders can't be read. An order's price may have changed, so the user can't move the order's line. */
const OLD = { dim: true, draggable: false } as const;

function orderLine(line: ChartOrderLine | ChartPlanLine, input: TradeLinesInput): PriceLine {
  const { market, moved, isBusy, isOfRun, onMove, onMoved, onRemove } = input;
  const isPlan = "trigger" in line;
  const isFixed = isBusy || (!isPlan && isOfRun(line));
  const price = moved?.id === line.id ? moved.price : isPlan ? line.trigger : line.preis;
  const figures = `${formatCryptoPrice(price, market.rule?.pricePrecision)} · ${plainNumber(isPlan ? line.menge : openSize(line))}`;
  const side = line.art === "schliessen" ? sideText(line.seite) : "Limit";
  const label = isPlan
    ? `${t("chartOrder.stop")} ${whatText(line)} ${figures} · ${t(line.orderType === "limit" ? "chartOrder.limitAus" : "chartOrder.marktAus")}`
    : `${whatText(line)} ${side} ${figures}`;
  return {
    id: `futures-${line.id}`,
    price,
    kind: line.art === "schliessen" ? "close" : kindOf(line.seite),
    source: isPlan ? "plan" : "position",
    draggable: !isFixed,
    label,
    exactLabel: true,
    removeTitle: t(isPlan ? "chartOrder.planLoeschenTitel" : "chartOrder.stornierenTitel"),
    ...(!isFixed && {
      titleText: t(isPlan ? "chartOrder.planZiehen" : "chartOrder.ziehen"),
      onDrag: (to) => onMove(line.id, to),
      onDragEnd: (to) => onMoved(line, to),
    }),
    onRemove: () => onRemove(line),
  };
}

function draftLine(
  draft: ChartOrderDraft,
  { draftKind, market, onDraftMove, onDraftRemove }: TradeLinesInput,
): PriceLine {
  const what = draft.art === "schliessen" ? t("chartOrder.schliessen") : kaufText(draft.seite);
  const kind = draftKind && t(draftKind === "stop" ? "chartOrder.stop" : "chartOrder.limitAus");
  return {
    id: "futures-draft",
    price: draft.preis,
    kind: draft.art === "schliessen" ? "close" : kindOf(draft.seite),
    source: "draft",
    draggable: true,
    label: [what, kind, formatCryptoPrice(draft.preis, market.rule?.pricePrecision)].filter(Boolean).join(" "),
    exactLabel: true,
    removeTitle: t("common.cancel"),
    onDrag: onDraftMove,
    onRemove: onDraftRemove,
  };
}

const whatText = ({ art, seite }: Pick<ChartOrderLine, "art" | "seite">) =>
  art === "schliessen" ? t("chartOrder.schliessen") : kaufText(seite);

const kindOf = (seite: HoldSide) => (seite === "long" ? "buy" : "sell");

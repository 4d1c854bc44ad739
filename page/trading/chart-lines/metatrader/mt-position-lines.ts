import type { PriceLine } from "../../../chart/price-line";
import { moneySuffix } from "../../../chart/price-lines/texts";
import { formatLots, formatPrice } from "../../../ui/format";
import type { ChartMtPosition, PositionLevel } from "../../metatrader/chart/chart-mt-position";
import type { LineOwner } from "../use-line-owner";

export interface MtPositionActions {
  onDrag(position: ChartMtPosition, level: PositionLevel, price: number): void;
  onDragEnd(position: ChartMtPosition, level: PositionLevel, price: number): void;
  onClose(position: ChartMtPosition): void;
}

const SIDE_NAMES: Readonly<Record<string, string>> = { buy: "Long", sell: "Short" };

/** Returns the lines for entry, stop and target. A position without a broker ticket can't be changed or closed. */
export const mtPositionLines = (
  positions: readonly ChartMtPosition[],
  digits: number,
  actions: MtPositionActions,
  ownerOf: (connectionId: string) => LineOwner,
): PriceLine[] =>
  positions.flatMap((position) => {
    const { entry, volume, profit, currency, side, brokerTicket } = position;
    const key = `${position.connectionId}-${position.ticket}`;
    const owner = ownerOf(position.connectionId);
    const lines: PriceLine[] = [];
    if (entry !== null) {
      const name = SIDE_NAMES[side ?? ""] ?? "Pos";
      lines.push({
        id: `pos-entry-${key}`,
        price: entry,
        kind: "entry",
        source: "position",
        draggable: false,
        label: `${name}${volume === null ? "" : ` ${formatLots(volume)}`} ${formatPrice(entry, digits)}${moneySuffix(profit, currency)}`,
        exactLabel: true,
        ...owner,
        ...(brokerTicket && { onRemove: () => actions.onClose(position), confirmRemove: true }),
      });
    }
    for (const level of ["sl", "tp"] as const) {
      const price = position[level];
      if (price === null) continue;
      const money = level === "sl" ? position.slProfit : position.tpProfit;
      lines.push({
        id: `pos-${level}-${key}`,
        price,
        kind: level,
        source: "position",
        draggable: Boolean(brokerTicket),
        label: `${level.toUpperCase()} ${formatPrice(price, digits)}${moneySuffix(money, currency)}`,
        exactLabel: true,
        ...owner,
        ...(brokerTicket && {
          onDrag: (to: number) => actions.onDrag(position, level, to),
          onDragEnd: (to: number) => actions.onDragEnd(position, level, to),
        }),
      });
    }
    return lines;
  });

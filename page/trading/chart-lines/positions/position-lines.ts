import { averageBreakEvenPrice } from "../../../chart/chart-levels";
import type { LineGroups } from "../../../chart/line-groups";
import type { PriceLine } from "../../../chart/price-line";
import type { CryptoPosition } from "../../../state/server/crypto-types";
import type { Lookup } from "../../../texts";
import { formatPercent, formatProfit, formatSize } from "../../../ui";
import { formatCryptoPrice, formatLeverage } from "../../crypto/figures";
import { buildLiquidationLines, mergeBreakEvenIntoEntries } from "../../crypto/liquidation/chart-level-labels";
import type { ChartPreviewLine } from "../../crypto/liquidation/preview-line";
import { distancePercent } from "../../crypto/order-rules";
import { livePositionPnl } from "../../crypto/positions/position-figures";

export interface PositionLinesInput {
  pair: string;
  /** The positions of `pair`. */
  positions: readonly CryptoPosition[];
  mark: number | null;
  /** The close of the newest bar, or 0 without bars. */
  lastClose: number;
  digits: number;
  /** `fields` says what the label of an entry line contains, and `place` on which side of the chart the label is. */
  fields: Readonly<Record<"menge" | "gv" | "hebel" | "einstieg", boolean>>;
  place: NonNullable<PriceLine["schildOrt"]>;
  /** The liquidation price of a position that the user is planning in a trade panel. */
  preview: ChartPreviewLine | null;
  t: Lookup;
  onClose(position: CryptoPosition): void;
}

/** A level that also has a button on the chart, because the user must know the level even when it is out of view. */
export interface LevelChip {
  id: string;
  kind: "liq" | "be";
  price: number;
  label: string;
  titleText: string;
  /** "gesamt" is one price for both positions together. "beide" means that each position has this price. */
  seite: "long" | "short" | "gesamt" | "beide";
}

/** Returns the lines for entry, break-even and liquidation of one pair's positions. */
export function positionLines(input: PositionLinesInput): { lines: LineGroups; chips: LevelChip[] } {
  const { positions, lastClose, digits, preview, t } = input;
  const { einstieg, be } = mergeBreakEvenIntoEntries(entryLevels(input), breakEvenLevels(input));
  const levels = buildLiquidationLines(positions, lastClose, digits, distancePercent);
  const away = preview && distancePercent(preview.price, lastClose);
  const breakEvens = (be ?? []).map(({ id, ...level }) => ({ ...level, id: `crypto-be-${id}`, kind: "be" as const }));
  const liquidations = levels.map(({ gemeinsam, ...level }) => ({
    ...level,
    kind: "liq" as const,
    titleText: t(gemeinsam ? "chart.liqGemeinsam" : "chart.liqTooltip"),
  }));
  const lineOf = ({ seite: _, ...level }: LevelChip) => ({ ...fixed(level.kind, "info"), ...level });
  const lines: LineGroups = {
    cryptoEntries: einstieg?.map(({ position, id, ...level }) => ({
      ...level,
      ...fixed("entry", "position"),
      id: `crypto-entry-${id}`,
      schildOrt: input.place,
      onRemove: () => input.onClose(position),
      confirmRemove: true,
    })),
    cryptoBreakEvens: breakEvens.map(lineOf),
    liquidations: liquidations.map(lineOf),
    liqPreview: preview
      ? [
          {
            ...fixed("liqpreview", "info"),
            id: "liq-preview",
            price: preview.price,
            label: away === null ? preview.label : `${preview.label} · ${formatPercent(away)}`,
            titleText: preview.title,
          },
        ]
      : [],
  };
  return { lines, chips: [...breakEvens, ...liquidations] };
}

const fixed = <K extends PriceLine["kind"], S extends PriceLine["source"]>(kind: K, source: S) =>
  ({ kind, source, draggable: false, exactLabel: true }) as const;

function entryLevels({ pair, positions, mark, digits, fields, t }: PositionLinesInput) {
  return positions
    .filter(({ openPriceAvg }) => openPriceAvg > 0)
    .map((position) => {
      const { holdSide, size, openPriceAvg, leverage } = position;
      const side = t(`trade.sltp.${holdSide}`);
      const label = [
        fields.menge ? `${side} ${formatSize(size, 6)}` : side,
        fields.gv && `${formatProfit(livePositionPnl(position, mark))} USDT`,
        fields.hebel && `${formatLeverage(leverage)}×`,
        fields.einstieg && `${t("cryptoTrade.avgEntryShort")} ${formatCryptoPrice(openPriceAvg, digits)}`,
      ];
      const titleText = t("chart.cryptoEntryTooltip", { side: holdSide, size: String(size) });
      const id = `${pair}-${holdSide}`;
      return { position, id, price: openPriceAvg, label: label.filter(Boolean).join(" · "), titleText };
    });
}

function breakEvenLevels({ pair, positions, digits, t }: PositionLinesInput): Omit<LevelChip, "kind">[] {
  const levels: Omit<LevelChip, "kind">[] = positions.flatMap(({ holdSide, breakEvenPrice: price = 0 }) =>
    price > 0
      ? [
          {
            id: `${pair}-${holdSide}`,
            seite: holdSide,
            price,
            label: `BE ${formatCryptoPrice(price, digits)} · 0.00 USDT`,
            titleText: t("chart.beTooltip"),
          },
        ]
      : [],
  );
  const all = averageBreakEvenPrice(positions);
  if (all === null || levels.some(({ price }) => Math.abs(price - all) <= 1e-9)) return levels;
  const label = `${t("chart.beGesamt")} ${formatCryptoPrice(all, digits)} · 0.00 USDT`;
  return [
    ...levels,
    { id: `${pair}-gesamt`, seite: "gesamt", price: all, label, titleText: t("chart.beGesamtTooltip") },
  ];
}

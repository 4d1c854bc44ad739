import { marketDigits } from "../feeds/use-known-accounts";
import { formatSignedUsd, kiUnrealizedPnl } from "../info/ki/ki-positions";
import type { KiLimit, KiPosition, KiSide, KiTerminalStand } from "../info/ki/ki-types";
import { isSameMarket } from "../state/accounts/symbols/instrument";
import type { Lookup } from "../texts";
import { formatPrice, formatSize } from "../ui";
import { isLive, type RowFigures } from "./row-figures";

/** The AI trader's open positions and limit orders for a symbol. */
export interface AiTrades {
  kind: "none" | "limit" | "long" | "short" | "mixed";
  positions: readonly KiPosition[];
  limits: readonly KiLimit[];
}

export function aiTradesOf(symbol: string, stand: Pick<KiTerminalStand, "positionen" | "limits">): AiTrades {
  const positions = stand.positionen.filter((position) => isOf(position, symbol));
  const limits = stand.limits.filter((limit) => isOf(limit, symbol));
  const sides = new Set(positions.map(({ richtung }) => richtung));
  const [side = limits.length > 0 ? "limit" : "none"] = sides;
  return { kind: sides.size > 1 ? "mixed" : side, positions, limits };
}

/** Checks the type of `symbol`, because the list is stored exactly as the server has sent it. */
const isOf = (trade: { symbol?: unknown } | null, symbol: string) =>
  typeof trade?.symbol === "string" && isSameMarket(trade.symbol, symbol);

/** Returns a line of text for each position and each limit order. */
export function aiTradesText(t: Lookup, symbol: string, { positions, limits }: AiTrades, figures: RowFigures): string {
  const price = (value: number | null | undefined) => formatPrice(value, marketDigits(symbol, value));
  const direction = (side: KiSide) => t(side === "long" ? "watchlist.kiDirectionLong" : "watchlist.kiDirectionShort");
  const common = ({ richtung, menge, sl, tp }: KiPosition | KiLimit) => ({
    direction: direction(richtung),
    quantity: formatSize(menge),
    sl: price(sl),
    tp: price(tp),
  });
  const closing = (side: KiSide) => (side === "long" ? figures.bid : figures.ask);
  return [
    ...positions.map((position) => {
      const gv = isLive(figures) ? kiUnrealizedPnl(position, closing(position.richtung)) : null;
      const entry = price(position.entryPreis);
      return t("watchlist.kiPositionHint", { ...common(position), entry, gv: formatSignedUsd(gv) });
    }),
    ...limits.map((limit) => t("watchlist.kiLimitHint", { ...common(limit), entry: price(limit.limitPreis) })),
  ].join("\n");
}

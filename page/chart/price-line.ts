export type PriceLineKind =
  | "sl"
  | "tp"
  | "entry"
  | "alert"
  | "liq"
  | "stopout"
  | "liqpreview"
  | "be"
  | "tranche"
  /** What coins cost on average, and the limit orders that would sell them or buy more. */
  | "holding"
  | "limitSell"
  | "limitBuy"
  /** Futures orders, and the one that follows the price as a maker. */
  | "buy"
  | "sell"
  | "close"
  | "maker";
/** "ki" is the AI trader, "plan" an order that the exchange sends once a price is reached. */
export type PriceLineSource = "draft" | "risk" | "alert" | "info" | "position" | "plan" | "ki";

/** One horizontal level on a chart: a line of the kit with its axis label, and a floating label, the pill. */
export interface PriceLine {
  /** Unique within one chart. */
  id: string;
  price: number;
  kind: PriceLineKind;
  source: PriceLineSource;
  draggable: boolean;
  label?: string;
  dim?: boolean;
  /** What the order that it belongs to wins or loses when the price moves by 1.0. */
  moveMoney?: number;
  /** Shown on hover; may hold line breaks. */
  titleText?: string;
  /** Whose position it belongs to, where there are several accounts. Its tooltip and the question before closing say so. */
  account?: string | undefined;
  /** Its short name, where the page trades another one: the pill begins with it. */
  accountTag?: string | undefined;
  /** The pill shows the label as it is. */
  exactLabel?: boolean;
  /** What the pill shows at the current price, where it follows that. */
  labelAt?: (current: number) => string;
  /** Where an entry's pill sits; with "beide" the axis carries the whole label as well. */
  schildOrt?: "links" | "rechts" | "beide";
  wert?: { text: string; positiv: boolean };
  onDrag?: (price: number) => void;
  /** Once, after a drag that changed the price. */
  onDragEnd?: (price: number) => void;
  onRemove?: () => void;
  /** What removing does. */
  removeTitle?: string;
  /** The remove button needs a second click. */
  confirmRemove?: boolean;
  onClick?: () => void;
}

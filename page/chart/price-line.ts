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
  /**
   * Lines of the spot market: the average price that the user has paid for the coins, and limit orders to sell or buy
   * coins.
   */
  | "holding"
  | "limitSell"
  | "limitBuy"
  /** Futures orders on an exchange. "maker" is a limit order that follows the price. */
  | "buy"
  | "sell"
  | "close"
  | "maker";
/**
 * Where a line comes from. "ki" is the AI trader. "plan" is an order that the exchange sends once a price is reached.
 */
export type PriceLineSource = "draft" | "risk" | "alert" | "info" | "position" | "plan" | "ki";

/** A horizontal line on a chart, with a label on the price axis and a floating label, which is called the pill. */
export interface PriceLine {
  /** Unique within one chart. */
  id: string;
  price: number;
  kind: PriceLineKind;
  source: PriceLineSource;
  draggable: boolean;
  label?: string;
  dim?: boolean;
  /** How much money, in the account's currency, the order of this line wins or loses for each price change of 1. */
  moveMoney?: number;
  /** The text of the tooltip. It may contain line breaks. */
  titleText?: string;
  /**
   * The name of the position's account, if there are several accounts. It is shown in the tooltip, and in the question
   * before the position is closed.
   */
  account?: string | undefined;
  /**
   * The short name of the position's account, if the chart shows the prices of another account, or if the user currently
   * trades on another account. The pill begins with this name.
   */
  accountTag?: string | undefined;
  /** True if the pill shows only `label`, without a price or a distance. */
  exactLabel?: boolean;
  /** Returns the pill's text for the current price. Only needed if the text depends on that price. */
  labelAt?: (current: number) => string;
  /**
   * Where the line of a position's entry price is labelled: with a pill at the left ("links") or right ("rechts") edge
   * of the chart. "beide" (both): with a pill at the left edge, and with the line's name on the price axis.
   */
  schildOrt?: "links" | "rechts" | "beide";
  wert?: { text: string; positiv: boolean };
  onDrag?: (price: number) => void;
  /** Called once at the end of a drag that has changed the price. */
  onDragEnd?: (price: number) => void;
  onRemove?: () => void;
  /** The tooltip of the remove button. */
  removeTitle?: string;
  /** True if the remove button needs a second click. */
  confirmRemove?: boolean;
  onClick?: () => void;
}

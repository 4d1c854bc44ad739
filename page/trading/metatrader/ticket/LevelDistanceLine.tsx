import { useRef } from "react";
import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull } from "../../../state/numbers";
import { useT } from "../../../texts";
import { Cut, classes, formatMoney, gainClass, Marked, SteadyLine } from "../../../ui";
import { plainDecimal } from "../../../ui/decimal";
import ticket from "../../Ticket.module.css";
import { Warning } from "../../Warning";
import { type DistanceMode, levelDistance, moneyAtLevel, parseRiskReward } from "../maths/sl-tp-maths";
import type { OrderPricesStore } from "./order-prices";
import { fillPrice, levelFault, midOf } from "./order-ticket";
import styles from "./SlTpEditor.module.css";
import type { TradeDirection } from "./ticket-forms";
import type { LevelInputState } from "./use-level-input";

interface Props {
  prices: OrderPricesStore;
  terms: SymbolTerms;
  direction: TradeDirection;
  volume: number | null;
  level: "sl" | "tp";
  /** The price of the stop or target. Empty if there is none. */
  text: string;
  input: LevelInputState;
  /** Returns the current distance to a price in this unit. */
  express: (mode: DistanceMode, price: number) => string | null;
  /** What is wrong with the typed value. Null if nothing is. */
  warning: string | null;
}

/**
 * The line warns if the current distance differs from the one in the field above by more than the part `from`. The
 * warning stays until the difference is below `until`, so that it doesn't blink with each price.
 */
const NOTICEABLE = { from: 0.2, until: 0.1 };

/**
 * Shows how far a stop or target is from the current price, and how much money the order wins or loses there, or what
 * is wrong with it. Only this line renders with each price, and not the inputs above it.
 */
export function LevelDistanceLine(props: Props) {
  const { level, text, input, express, warning, prices, terms, direction, volume } = props;
  const t = useT();
  const hadMoved = useRef(false);
  const { quote, moveValue } = prices();
  const mid = quote && midOf(quote);
  const price = positiveOrNull(Number(text));
  const fault = levelFault(level, price, direction, quote, terms);
  const why = warning ?? (fault && t(fault));
  if (why || text === "") return <SteadyLine className={styles.text}>{why && <Warning text={why} />}</SteadyLine>;
  const distance = levelDistance(mid, price, terms);
  const amount = quote && moneyAtLevel(fillPrice(direction, quote), price, volume, moveValue);
  const isStop = level === "sl";
  // Even a typed price can differ from the sent price, which is rounded to the broker's price step.
  const { mode, value } = input;
  const isOther = mode !== "price" || Number(plainDecimal(value)) !== price;
  // The stop or target stays at its price while the market moves, and the field above keeps the typed distance.
  const now = mode === "price" || mode === "none" || price === null ? null : express(mode, price);
  const change = now === null ? 0 : Math.abs(Number(now) / (parseRiskReward(value) ?? Number.NaN) - 1);
  const hasMoved = change > (hadMoved.current ? NOTICEABLE.until : NOTICEABLE.from);
  hadMoved.current = hasMoved;
  const far = distance && { pips: Math.round(distance.pips), points: Math.round(distance.points) };
  return (
    <SteadyLine className={classes(styles.text, styles.distance)}>
      {isOther && price !== null && <b>{text}</b>}
      <Cut className={hasMoved ? ticket.warning : undefined}>
        {far ? <Marked text={`${hasMoved ? "⚠ " : ""}${t("trade.sltp.distance", far)}`} /> : "—"}
      </Cut>
      <span className={classes(styles.money, amount !== null && gainClass(!isStop))}>
        {t(isStop ? "trade.sltp.risk" : "trade.sltp.gain")}{" "}
        {amount === null ? "—" : `${isStop ? "−" : "+"}${formatMoney(amount, 0)}`}
      </span>
    </SteadyLine>
  );
}

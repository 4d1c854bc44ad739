import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull } from "../../../state/numbers";
import { useT } from "../../../texts";
import { Cut, classes, formatMoney, gainClass, SteadyLine } from "../../../ui";
import { plainDecimal } from "../../../ui/decimal";
import { Warning } from "../../Warning";
import { levelDistance, moneyAtLevel } from "../maths/sl-tp-maths";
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
  /** What is wrong with the typed value. Null if nothing is. */
  warning: string | null;
}

/**
 * Shows how far a stop or target is from the current price, and how much money the order wins or loses there, or what
 * is wrong with it. Only this line renders with each price, and not the inputs above it.
 */
export function LevelDistanceLine({ level, text, input, warning, prices, terms, direction, volume }: Props) {
  const t = useT();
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
  const isOther = input.mode !== "price" || Number(plainDecimal(input.value)) !== price;
  return (
    <SteadyLine className={classes(styles.text, styles.distance)}>
      {isOther && price !== null && <b>{text}</b>}
      <Cut>
        {distance
          ? t("trade.sltp.distance", { pips: Math.round(distance.pips), points: Math.round(distance.points) })
          : "—"}
      </Cut>
      <span className={classes(styles.money, amount !== null && gainClass(!isStop))}>
        {t(isStop ? "trade.sltp.risk" : "trade.sltp.gain")}{" "}
        {amount === null ? "—" : `${isStop ? "−" : "+"}${formatMoney(amount, 0)}`}
      </span>
    </SteadyLine>
  );
}

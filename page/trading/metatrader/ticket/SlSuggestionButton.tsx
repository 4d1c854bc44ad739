import { Lightbulb } from "lucide-react";
import type { SwingLevels } from "../../../chart/swing-levels-store";
import { type SymbolTerms, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { useT } from "../../../texts";
import { Button, classes, formatPrice } from "../../../ui";
import { suggestSl } from "../maths/stop-behind-swing";
import type { OrderPricesStore } from "./order-prices";
import { midOf } from "./order-ticket";
import styles from "./SlTpEditor.module.css";
import type { TradeDirection } from "./ticket-forms";

interface Props {
  prices: OrderPricesStore;
  terms: SymbolTerms;
  direction: TradeDirection;
  levels: SwingLevels;
  /** True if the order already has a stop. The suggestion is then hidden in a low panel, to save space. */
  isSecond: boolean;
  onPick: (text: string) => void;
}

/** Suggests a stop behind the last swing. */
export function SlSuggestionButton({ prices, terms, direction, levels, isSecond, onPick }: Props) {
  const t = useT();
  // Subscribe only to the text, so that the button renders when the suggestion changes, and not with every tick.
  const text = prices(({ quote }) => {
    const found = suggestSl(direction, levels, quote && midOf(quote), terms.pip);
    return found ? `${found.art} ${formatPrice(toPriceStep(found.price, terms), terms.digits)}` : null;
  });
  if (!text) return null;
  const [art, price = ""] = text.split(" ");
  return (
    <Button
      size="small"
      variant="ghost"
      icon={<Lightbulb />}
      className={classes(styles.suggestion, isSecond && styles.second)}
      title={t("trade.sltp.suggestApply")}
      onClick={() => onPick(price)}
    >
      {t(art === "support" ? "trade.sltp.suggestSupport" : "trade.sltp.suggestResistance", { price })}
    </Button>
  );
}

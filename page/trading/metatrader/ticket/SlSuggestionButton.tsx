import { Lightbulb } from "lucide-react";
import type { SwingLevels } from "../../../chart/swing-levels-store";
import { type SymbolTerms, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { useT } from "../../../texts";
import { Button, formatPrice } from "../../../ui";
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
  /** True if the line shows something about the typed stop. The button is then only an icon, to leave space for it. */
  isSmall: boolean;
  onPick: (text: string) => void;
}

/** Suggests a stop behind the last swing. */
export function SlSuggestionButton({ prices, terms, direction, levels, isSmall, onPick }: Props) {
  const t = useT();
  // Subscribe only to the text, so that the button renders when the suggestion changes, and not with every tick.
  const text = prices(({ quote }) => {
    const found = suggestSl(direction, levels, quote && midOf(quote), terms.pip);
    return found ? `${found.art} ${formatPrice(toPriceStep(found.price, terms), terms.digits)}` : null;
  });
  if (!text) return null;
  const [art, price = ""] = text.split(" ");
  const name = t(art === "support" ? "trade.sltp.suggestSupport" : "trade.sltp.suggestResistance", { price });
  return (
    <Button
      size="small"
      variant="ghost"
      icon={<Lightbulb />}
      className={styles.suggestion}
      title={isSmall ? name : t("trade.sltp.suggestApply")}
      aria-label={name}
      onClick={() => onPick(price)}
    >
      {!isSmall && name}
    </Button>
  );
}

import { useEffect } from "react";
import type { SwingLevels } from "../../../chart/swing-levels-store";
import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { faultText } from "../../../state/number-fault";
import { useT } from "../../../texts";
import { type Option, readTyped } from "../../../ui";
import {
  type DistanceMode,
  isSurelyPrice,
  type LevelBasis,
  levelIn,
  levelRules,
  parseRiskReward,
  resolveTpPrice,
  type SlTpInputMode,
  slPriceFromMode,
} from "../maths/sl-tp-maths";
import { LevelDistanceLine } from "./LevelDistanceLine";
import { LevelInput } from "./LevelInput";
import { moneySign, type OrderPricesStore } from "./order-prices";
import { draftLevel, draftText, fillPrice, midOf } from "./order-ticket";
import { SlSuggestionButton } from "./SlSuggestionButton";
import styles from "./SlTpEditor.module.css";
import type { TradeDirection } from "./ticket-forms";
import { type LevelInputState, useLevelInput } from "./use-level-input";

export interface SlTpEditorProps {
  /** Without a quote, a stop or target can only be typed as a price, not as a distance or an amount of money. */
  prices: OrderPricesStore;
  terms: SymbolTerms;
  direction: TradeDirection;
  volume: number | null;
  /** The prices as text. Empty if there is no stop or target. */
  slPrice: string;
  tpPrice: string;
  onSlChange: (text: string) => void;
  onTpChange: (text: string) => void;
  /** True if the stop-loss may be typed as an amount of money. */
  allowSlCurrency: boolean;
  levels: SwingLevels;
  /** Called with the reason why a typed stop or target can't be used, or with null once there is no such reason. */
  onLost: (why: string | null) => void;
}

const UNITS = [
  ["price", "trade.sltp.modePrice"],
  ["pips", "trade.sltp.modePips"],
  ["points", "trade.sltp.modePoints"],
  ["percent", "trade.sltp.modePercent"],
  ["currency", "trade.sltp.modeCurrency"],
  ["rr", "trade.sltp.modeRr"],
  ["none", "trade.sltp.modeNone"],
] as const satisfies readonly (readonly [SlTpInputMode, string])[];

/**
 * The inputs for the stop-loss and take-profit of an order whose lots the user types. Needs a new `key` for every
 * symbol, so that the inputs don't keep the prices of the previous symbol.
 */
export function SlTpEditor(props: SlTpEditorProps) {
  const { prices, direction, volume, allowSlCurrency, terms } = props;
  const t = useT();
  const hasEntry = prices((state) => state.quote !== null);
  const moveValue = prices((state) => state.moveValue);
  const money = prices(moneySign);
  const basis = (): LevelBasis => {
    const { quote } = prices.getState();
    const [entry, fill] = quote ? [midOf(quote), fillPrice(direction, quote)] : [0, 0];
    return { direction, entry, fill, terms, volume, moveValue };
  };
  const slLevel = draftLevel(props.slPrice, terms);
  const express = (mode: DistanceMode, price: number) => levelIn(mode, price, basis(), slLevel);
  const isPrice = (typed: string) => isSurelyPrice(typed, basis().entry);
  const derivedFrom = [volume, terms.digits, terms.priceStep, hasEntry, moveValue?.from];

  const sl = useLevelInput({
    text: props.slPrice,
    onChange: props.onSlChange,
    emptyMode: "price",
    direction,
    grid: terms,
    derive: (mode, value) => slPriceFromMode(mode, value, basis()),
    express,
    isSurelyPrice: isPrice,
    derivedFrom,
  });
  const tp = useLevelInput({
    text: props.tpPrice,
    onChange: props.onTpChange,
    emptyMode: "none",
    direction,
    grid: terms,
    derive: (mode, value) => resolveTpPrice(mode, value, basis(), slLevel),
    express,
    isSurelyPrice: isPrice,
    derivedFrom: [...derivedFrom, slLevel],
  });
  useEffect(() => {
    if (!allowSlCurrency && sl.mode === "currency") sl.change({ mode: "pips" });
  });

  const options = (usable: (mode: SlTpInputMode) => boolean): Option<SlTpInputMode>[] =>
    UNITS.filter(([mode]) => usable(mode)).map(([value, key]) => ({ value, label: t(key).replace("$", money) }));
  const market = { prices, terms, direction };
  const rulesOf = ({ mode }: LevelInputState) => levelRules(mode, basis().entry);
  const isLost = (input: LevelInputState) => input.isLost && hasEntry;
  const warningOf = (input: LevelInputState): string | null => {
    const { mode, value } = input;
    if (mode === "rr") {
      if (slLevel === null) return t("trade.sltp.needSl");
      return value !== "" && parseRiskReward(value) === null ? t("trade.risk2.noReward") : null;
    }
    const typed = mode === "none" ? null : readTyped(value, rulesOf(input));
    if (typed?.is === "fault") return faultText(typed.why);
    if (mode === "currency") {
      if (!volume) return t("trade.sltp.needVolume");
      if (!moveValue) return moveValue === null ? t("trade.noMoveValue") : null;
    }
    if (!isLost(input) || typed?.is !== "number") return null;
    // The stop would be 0 or less, for example because the user typed 1000, and then chose percent instead of points.
    const isTooFar = input === sl && (typed.value > 0 || mode === "price");
    return t(isTooFar ? "trade.feedbackSlTooFar" : "cryptoTrade.err.priceInvalid");
  };
  const lost = [sl, tp].find(isLost);
  const whyLost = lost ? (warningOf(lost) ?? t("trade.riskCannotTrade")) : null;
  const { onLost } = props;
  useEffect(() => {
    onLost(whyLost);
    return () => onLost(null);
  }, [onLost, whyLost]);
  const [slWarning, tpWarning] = [warningOf(sl), warningOf(tp)];

  return (
    <>
      <LevelInput
        name={t("positions.sl")}
        title={t("trade.sl")}
        modeLabel={t("trade.sltp.slModeAria")}
        modes={options((mode) => mode !== "rr" && mode !== "none" && (allowSlCurrency || mode !== "currency"))}
        input={sl}
        rules={rulesOf(sl)}
        isLost={isLost(sl)}
      />
      <div className={styles.stopLine}>
        <SlSuggestionButton
          {...market}
          levels={props.levels}
          isSmall={props.slPrice !== "" || slWarning !== null}
          onPick={(text) => sl.change({ mode: "price", value: text, typed: false })}
        />
        <LevelDistanceLine
          {...market}
          level="sl"
          text={draftText(props.slPrice, terms)}
          input={sl}
          express={express}
          warning={slWarning}
          volume={volume}
        />
      </div>
      <LevelInput
        name={t("positions.tp")}
        title={t("trade.tp")}
        modeLabel={t("trade.sltp.tpModeAria")}
        modes={options(() => true)}
        input={tp}
        rules={rulesOf(tp)}
        isLost={isLost(tp)}
      />
      <LevelDistanceLine
        {...market}
        level="tp"
        text={draftText(props.tpPrice, terms)}
        input={tp}
        express={express}
        warning={tpWarning}
        volume={volume}
      />
    </>
  );
}

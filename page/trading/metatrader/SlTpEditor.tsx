import { Lightbulb } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { positiveOrNull } from "../../state/numbers";
import { useT } from "../../texts";
import { Button, NumberField, type Option, Select, TextField } from "../../ui";
import type { OrderPricesStore } from "./order-prices";
import { levelFault, midOf } from "./order-ticket";
import styles from "./SlTpEditor.module.css";
import { levelDistance, resolveTpPrice, type SlTpInputMode, slPriceFromMode } from "./sl-tp-maths";
import { suggestSl } from "./stop-behind-swing";
import type { SwingLevels } from "./swing-levels-store";
import { pointFromDigits, symbolPoint } from "./symbol-maths";
import type { TradeDirection } from "./trade-lines-store";
import { UNUSABLE_FIELD } from "./unreadable-field";
import { type LevelInputState, useLevelInput } from "./use-level-input";

export interface SlTpEditorProps {
  symbol: string;
  /** The entry is the middle of the quote; without a quote only prices can be typed. */
  prices: OrderPricesStore;
  digits: number;
  brokerDigits: number | null;
  direction: TradeDirection;
  volume: number | null;
  /** Price texts, empty for none. */
  slPrice: string;
  tpPrice: string;
  onSlChange: (text: string) => void;
  onTpChange: (text: string) => void;
  /** Whether the stop-loss may be typed as money. */
  allowSlCurrency: boolean;
  levels: SwingLevels;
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

/** Stop-loss and take-profit of a classic order. Mount it anew for every symbol. */
export function SlTpEditor(props: SlTpEditorProps) {
  const { symbol, prices, direction, volume, allowSlCurrency, brokerDigits } = props;
  const t = useT();
  const point = pointFromDigits(brokerDigits) ?? symbolPoint(symbol);
  const hasEntry = prices((state) => state.quote !== null);
  const entry = () => entryOf(prices);
  const slLevel = positiveOrNull(Number(props.slPrice));
  const derivedFrom = [direction, volume, symbol, props.digits, point, hasEntry];

  const sl = useLevelInput({
    text: props.slPrice,
    onChange: props.onSlChange,
    emptyMode: "price",
    digits: props.digits,
    derive: (mode, value) => slPriceFromMode(mode, value, direction, entry(), symbol, volume, point),
    derivedFrom,
  });
  const tp = useLevelInput({
    text: props.tpPrice,
    onChange: props.onTpChange,
    emptyMode: "none",
    digits: props.digits,
    derive: (mode, value) => resolveTpPrice(mode, value, direction, entry(), symbol, volume, slLevel, point),
    derivedFrom: [...derivedFrom, slLevel],
  });
  useEffect(() => {
    if (!allowSlCurrency && sl.mode === "currency") sl.change({ mode: "pips" });
  });

  const options = (usable: (mode: SlTpInputMode) => boolean): Option<SlTpInputMode>[] =>
    UNITS.filter(([mode]) => usable(mode)).map(([value, key]) => ({ value, label: t(key) }));
  const distance = { prices, symbol, point, volume, direction, digits: props.digits };
  const needsVolume = (mode: SlTpInputMode) => mode === "currency" && !(volume && volume > 0);

  return (
    <div className={styles.editor}>
      <LevelInput
        title={t("trade.sl")}
        modeLabel={t("trade.sltp.slModeAria")}
        modes={options((mode) => mode !== "rr" && mode !== "none" && (allowSlCurrency || mode !== "currency"))}
        input={sl}
        hasEntry={hasEntry}
      >
        <LevelDistanceLine level="sl" text={props.slPrice} mode={sl.mode} {...distance} />
        {needsVolume(sl.mode) && <Warning>{t("trade.sltp.needVolume")}</Warning>}
        <SlSuggestionButton
          {...distance}
          levels={props.levels}
          onPick={(text) => sl.change({ mode: "price", value: text })}
        />
      </LevelInput>
      <LevelInput
        title={t("trade.tp")}
        modeLabel={t("trade.sltp.tpModeAria")}
        modes={options(() => true)}
        input={tp}
        hasEntry={hasEntry}
      >
        {tp.mode !== "none" && <LevelDistanceLine level="tp" text={props.tpPrice} mode={tp.mode} {...distance} />}
        {tp.mode === "rr" && slLevel === null && <Warning>{t("trade.sltp.needSl")}</Warning>}
        {needsVolume(tp.mode) && <Warning>{t("trade.sltp.needVolume")}</Warning>}
      </LevelInput>
    </div>
  );
}

const entryOf = (prices: OrderPricesStore): number => {
  const { quote } = prices.getState();
  return quote ? midOf(quote) : 0;
};

interface LevelInputProps {
  title: string;
  modeLabel: string;
  modes: readonly Option<SlTpInputMode>[];
  input: LevelInputState;
  hasEntry: boolean;
  children: ReactNode;
}

function LevelInput({ title, modeLabel, modes, input, hasEntry, children }: LevelInputProps) {
  const t = useT();
  const { mode, value, change, isLost } = input;
  const state = isLost && hasEntry ? { "aria-invalid": true, ...UNUSABLE_FIELD } : {};
  return (
    <fieldset className={styles.level}>
      <legend className={styles.title}>{title}</legend>
      <div className={styles.row}>
        <Select hideLabel label={modeLabel} value={mode} onChange={(next) => change({ mode: next })} options={modes} />
        {mode === "rr" && (
          <TextField
            {...state}
            hideLabel
            label={title}
            placeholder={t("trade.sltp.rrPlaceholder")}
            value={value}
            onChange={(next) => change({ value: next })}
          />
        )}
        {mode !== "rr" && mode !== "none" && (
          <NumberField
            {...state}
            hideLabel
            label={title}
            placeholder={t("trade.sltp.valuePlaceholder")}
            value={value}
            onChange={(_, next) => change({ value: next })}
          />
        )}
      </div>
      {children}
    </fieldset>
  );
}

interface DistanceProps {
  prices: OrderPricesStore;
  symbol: string;
  point: number;
  volume: number | null;
  direction: TradeDirection;
  digits: number;
}

interface DistanceLineProps extends DistanceProps {
  level: "sl" | "tp";
  text: string;
  mode: SlTpInputMode;
}

/** Follows the price by itself, so that the inputs above it never render for a tick. */
function LevelDistanceLine({ level, text, mode, prices, symbol, point, volume, direction }: DistanceLineProps) {
  const t = useT();
  const quote = prices((state) => state.quote);
  const mid = quote && midOf(quote);
  const price = positiveOrNull(Number(text));
  const fault = levelFault(level, price, direction, mid);
  if (fault) return <Warning>{t(fault)}</Warning>;
  const distance = levelDistance(mid, price, symbol, point, volume);
  const amount = distance?.amount ?? null;
  const isStop = level === "sl";
  return (
    <div className={styles.distance}>
      {mode !== "price" && price !== null && <b>{text}</b>}
      <span>
        {distance
          ? t("trade.sltp.distance", { pips: Math.round(distance.pips), points: Math.round(distance.points) })
          : "—"}
      </span>
      <span className={amount === null ? undefined : isStop ? styles.loss : styles.gain}>
        {t(isStop ? "trade.sltp.risk" : "trade.sltp.gain")}{" "}
        {amount === null ? "—" : `${isStop ? "−" : "+"}${amount.toFixed(0)}`}
      </span>
    </div>
  );
}

interface SuggestionProps extends DistanceProps {
  levels: SwingLevels;
  onPick: (text: string) => void;
}

function SlSuggestionButton({ prices, symbol, direction, digits, levels, onPick }: SuggestionProps) {
  const t = useT();
  // Only the text is taken from the prices, so that this renders when the suggestion changes and not with every tick.
  const text = prices(({ quote }) => {
    const found = suggestSl(direction, levels, quote && midOf(quote), symbol);
    return found ? `${found.art} ${found.price.toFixed(digits)}` : null;
  });
  if (!text) return null;
  const [art, price = ""] = text.split(" ");
  return (
    <Button
      size="small"
      variant="ghost"
      icon={<Lightbulb />}
      className={styles.suggestion}
      title={t("trade.sltp.suggestApply")}
      onClick={() => onPick(price)}
    >
      {t(art === "support" ? "trade.sltp.suggestSupport" : "trade.sltp.suggestResistance", { price })}
    </Button>
  );
}

const Warning = ({ children }: { children: string }) => (
  <div className={styles.warning} role="alert">
    ⚠ {children}
  </div>
);

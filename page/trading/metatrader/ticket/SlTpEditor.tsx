import { Lightbulb } from "lucide-react";
import { useEffect } from "react";
import { positiveOrNull } from "../../../state/numbers";
import { useT } from "../../../texts";
import { Button, Cut, classes, formatPrice, NumberField, type Option, Select, TextField } from "../../../ui";
import { markSlip, plainDecimal } from "../../../ui/decimal";
import ticket from "../../Ticket.module.css";
import { Warning } from "../../Warning";
import {
  type LevelBasis,
  levelDistance,
  moneyAtLevel,
  resolveTpPrice,
  type SlTpInputMode,
  slPriceFromMode,
} from "../maths/sl-tp-maths";
import { suggestSl } from "../maths/stop-behind-swing";
import type { SwingLevels } from "../maths/swing-levels-store";
import { pointFromDigits, symbolPoint } from "../maths/symbol-maths";
import { type PriceGrid, toPriceStep } from "../maths/symbol-records";
import type { OrderPricesStore } from "./order-prices";
import { draftLevel, draftText, fillPrice, levelFault, midOf } from "./order-ticket";
import styles from "./SlTpEditor.module.css";
import type { TradeDirection } from "./trade-lines-store";
import { UNUSABLE_FIELD } from "./unreadable-field";
import { type LevelInputState, useLevelInput } from "./use-level-input";

export interface SlTpEditorProps {
  symbol: string;
  /** The entry is the middle of the quote; without a quote only prices can be typed. */
  prices: OrderPricesStore;
  /** Where the account takes prices. */
  grid: PriceGrid;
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
  const { symbol, prices, direction, volume, allowSlCurrency, brokerDigits, grid } = props;
  const t = useT();
  const point = pointFromDigits(brokerDigits) ?? symbolPoint(symbol);
  const hasEntry = prices((state) => state.quote !== null);
  const moveValue = prices((state) => state.moveValue);
  const basis = (): LevelBasis => {
    const { quote } = prices.getState();
    const [entry, fill] = quote ? [midOf(quote), fillPrice(direction, quote)] : [0, 0];
    return { direction, entry, fill, symbol, volume, point, moveValue };
  };
  const slLevel = draftLevel(props.slPrice, grid);
  const derivedFrom = [direction, volume, symbol, grid.digits, grid.priceStep, point, hasEntry, moveValue?.from];

  const sl = useLevelInput({
    text: props.slPrice,
    onChange: props.onSlChange,
    emptyMode: "price",
    grid,
    derive: (mode, value) => slPriceFromMode(mode, value, basis()),
    derivedFrom,
  });
  const tp = useLevelInput({
    text: props.tpPrice,
    onChange: props.onTpChange,
    emptyMode: "none",
    grid,
    derive: (mode, value) => resolveTpPrice(mode, value, basis(), slLevel),
    derivedFrom: [...derivedFrom, slLevel],
  });
  useEffect(() => {
    if (!allowSlCurrency && sl.mode === "currency") sl.change({ mode: "pips" });
  });

  const options = (usable: (mode: SlTpInputMode) => boolean): Option<SlTpInputMode>[] =>
    UNITS.filter(([mode]) => usable(mode)).map(([value, key]) => ({ value, label: t(key) }));
  const distance = { prices, symbol, point, volume, direction, grid };
  const fault = ({ mode, value }: LevelInputState): string | null => {
    const slip = mode === "price" && markSlip(value, basis().entry);
    if (slip) return `trade.sltp.${slip}`;
    if (mode !== "currency") return null;
    return !volume ? "trade.sltp.needVolume" : moveValue === null ? "trade.noMoveValue" : null;
  };
  const faultOf = (input: LevelInputState) => {
    const key = fault(input);
    return key && <Warning text={t(key, { value: input.value })} />;
  };

  return (
    <>
      <LevelInput
        name={t("positions.sl")}
        title={t("trade.sl")}
        modeLabel={t("trade.sltp.slModeAria")}
        modes={options((mode) => mode !== "rr" && mode !== "none" && (allowSlCurrency || mode !== "currency"))}
        input={sl}
        hasEntry={hasEntry}
      />
      <div className={styles.stopLines}>
        {props.slPrice !== "" && (
          <LevelDistanceLine level="sl" text={draftText(props.slPrice, grid)} input={sl} {...distance} />
        )}
        {faultOf(sl)}
        <SlSuggestionButton
          {...distance}
          levels={props.levels}
          isSecond={props.slPrice !== ""}
          onPick={(text) => sl.change({ mode: "price", value: text })}
        />
      </div>
      <LevelInput
        name={t("positions.tp")}
        title={t("trade.tp")}
        modeLabel={t("trade.sltp.tpModeAria")}
        modes={options(() => true)}
        input={tp}
        hasEntry={hasEntry}
      />
      {props.tpPrice !== "" && (
        <LevelDistanceLine level="tp" text={draftText(props.tpPrice, grid)} input={tp} {...distance} />
      )}
      {tp.mode === "rr" && slLevel === null && <Warning text={t("trade.sltp.needSl")} />}
      {faultOf(tp)}
    </>
  );
}

interface LevelInputProps {
  /** Short, for the row. */
  name: string;
  title: string;
  modeLabel: string;
  modes: readonly Option<SlTpInputMode>[];
  input: LevelInputState;
  hasEntry: boolean;
}

function LevelInput({ name, title, modeLabel, modes, input, hasEntry }: LevelInputProps) {
  const t = useT();
  const { mode, value, change, isLost } = input;
  const state = isLost && hasEntry ? { "aria-invalid": true, ...UNUSABLE_FIELD } : {};
  return (
    <div className={classes(ticket.row, styles.level)}>
      <span className={ticket.label} data-tooltip={title}>
        {name}
      </span>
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
  );
}

interface DistanceProps {
  prices: OrderPricesStore;
  symbol: string;
  point: number;
  volume: number | null;
  direction: TradeDirection;
  grid: PriceGrid;
}

interface DistanceLineProps extends DistanceProps {
  level: "sl" | "tp";
  text: string;
  input: LevelInputState;
}

/** Follows the price by itself, so that the inputs above it never render for a tick. */
function LevelDistanceLine({ level, text, input, prices, symbol, point, volume, direction }: DistanceLineProps) {
  const t = useT();
  const { quote, moveValue } = prices();
  const mid = quote && midOf(quote);
  const price = positiveOrNull(Number(text));
  const fault = levelFault(level, price, direction, mid);
  if (fault) return <Warning text={t(fault)} />;
  const distance = levelDistance(mid, price, symbol, point);
  const amount = quote && moneyAtLevel(fillPrice(direction, quote), price, volume, moveValue);
  const isStop = level === "sl";
  // Also a typed price may lie between two that the broker takes.
  const isOther = input.mode !== "price" || Number(plainDecimal(input.value)) !== price;
  return (
    <div className={styles.distance}>
      {isOther && price !== null && <b>{text}</b>}
      <Cut>
        {distance
          ? t("trade.sltp.distance", { pips: Math.round(distance.pips), points: Math.round(distance.points) })
          : "—"}
      </Cut>
      <span className={classes(styles.money, amount !== null && (isStop ? styles.loss : styles.gain))}>
        {t(isStop ? "trade.sltp.risk" : "trade.sltp.gain")}{" "}
        {amount === null ? "—" : `${isStop ? "−" : "+"}${formatPrice(amount, 0)}`}
      </span>
    </div>
  );
}

interface SuggestionProps extends DistanceProps {
  levels: SwingLevels;
  /** There is a stop already: it is offered only where there is room. */
  isSecond: boolean;
  onPick: (text: string) => void;
}

function SlSuggestionButton({ prices, symbol, direction, grid, levels, isSecond, onPick }: SuggestionProps) {
  const t = useT();
  // Only the text is taken from the prices, so that this renders when the suggestion changes and not with every tick.
  const text = prices(({ quote }) => {
    const found = suggestSl(direction, levels, quote && midOf(quote), symbol);
    return found ? `${found.art} ${formatPrice(toPriceStep(found.price, grid), grid.digits)}` : null;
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

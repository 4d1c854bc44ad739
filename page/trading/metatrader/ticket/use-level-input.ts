import { useEffect, useMemo, useRef, useState } from "react";
import { type PriceGrid, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull } from "../../../state/numbers";
import { typedPrice } from "../../../ui/decimal";
import type { DistanceMode, SlTpInputMode } from "../maths/sl-tp-maths";
import { draftText } from "./order-ticket";
import type { TradeDirection } from "./ticket-forms";

interface TypedLevel {
  mode: SlTpInputMode;
  value: string;
  /**
   * True if the user typed the value in this unit. False if the price was set elsewhere, for example by dragging its
   * line, or if the user has chosen another unit since. The price then stays when the lots or the market price change, and
   * the field shows this price in the chosen unit.
   */
  typed: boolean;
}

export interface LevelInputState extends TypedLevel {
  /**
   * True if the typed value has no valid price. Then send no order, because its stop or target would be missing or
   * outdated.
   */
  isLost: boolean;
  change: (patch: Partial<TypedLevel>) => void;
}

/** Handles the input of a stop-loss or take-profit in any unit, and calculates its price. */
export function useLevelInput(options: {
  text: string;
  onChange: (text: string) => void;
  emptyMode: SlTpInputMode;
  direction: TradeDirection;
  grid: PriceGrid;
  derive: (mode: SlTpInputMode, value: string) => number | null;
  /** Returns the distance to the price in this unit. Null if a value that is needed for this is unknown. */
  express: (mode: DistanceMode, price: number) => string | null;
  /** Returns false if the typed number can also be meant in another unit, which the user chooses next. */
  isSurelyPrice: (typed: string) => boolean;
  /** The level is calculated again when one of these values changes, but not when only the market price changes. */
  derivedFrom: readonly unknown[];
}): LevelInputState {
  const { text, onChange, emptyMode, direction, grid, derive, express, isSurelyPrice, derivedFrom } = options;
  const [input, setInput] = useState<TypedLevel>({ mode: "price", value: text, typed: false });
  const written = useRef(text);

  const write = (next: string) => {
    written.current = next;
    if (next !== text) onChange(next);
  };
  const levelOf = ({ mode, value }: TypedLevel): number | null => {
    const price = derive(mode, value);
    return price && positiveOrNull(toPriceStep(price, grid));
  };
  const output = (typed: TypedLevel) => {
    const { mode } = typed;
    const price = levelOf(typed);
    if (price !== null) write(typedPrice(price, grid.digits));
    // If the field is empty or contains no readable price, remove the stop or target that was typed before. But if the
    // user typed a distance, keep the last price: the new one may only be missing until a market price arrives.
    else if (mode === "none" || mode === "price" || typed.value.trim() === "") write("");
  };

  useEffect(() => {
    if (text === written.current) return;
    written.current = text;
    setInput({ mode: text === "" ? emptyMode : "price", value: text, typed: false });
  }, [text, emptyMode]);

  // Don't calculate the number again while only the market price changes. Otherwise, the field would lose its selection,
  // and what the user types would be added to the old number.
  const given = useMemo(() => {
    const { mode, value } = input;
    if (mode === "price") return draftText(value, grid);
    return mode === "none" ? null : express(mode, Number(text));
  }, [input, text, ...derivedFrom]);

  const side = useRef(direction);
  useEffect(() => {
    // A distance belongs to the chosen side: a stop below the price moves above it if the user wants to sell instead.
    const isTurned = side.current !== direction && input.mode !== "price" && given !== null;
    side.current = direction;
    if (input.typed) output(input);
    else if (isTurned) output({ ...input, value: given });
  }, [direction, ...derivedFrom]);

  return {
    ...input,
    value: input.typed ? input.value : (given ?? ""),
    isLost: input.mode !== "none" && input.value !== "" && (input.typed ? levelOf(input) : given) === null,
    change: (patch) => {
      const { mode, value } = patch;
      const isPlaced = !input.typed || (input.mode === "price" ? isSurelyPrice(input.value) : levelOf(input) !== null);
      // A user who only chooses another unit doesn't want to move the stop or target. "none" removes the target from the
      // order. Its price stays in `input.value`, so that it returns with the next unit.
      const price = input.mode === "none" ? input.value : text;
      if (mode && value === undefined && price !== "" && isPlaced) {
        write(mode === "none" ? "" : price);
        return setInput({ mode, value: price, typed: false });
      }
      const next = { ...input, typed: true, ...patch };
      setInput(next);
      output(next);
    },
  };
}

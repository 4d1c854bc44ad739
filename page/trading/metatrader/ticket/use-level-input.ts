import { useEffect, useRef, useState } from "react";
import { type PriceGrid, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull } from "../../../state/numbers";
import { typedPrice } from "../../../ui/decimal";
import type { SlTpInputMode } from "../maths/sl-tp-maths";
import { draftText } from "./order-ticket";

interface TypedLevel {
  mode: SlTpInputMode;
  value: string;
  /** A level that came from outside, as from a line dragged on the chart, is never written back. */
  typed: boolean;
}

export interface LevelInputState extends TypedLevel {
  /** What was typed comes to no price: the order would go out without this level, or with an older one. */
  isLost: boolean;
  change: (patch: Partial<TypedLevel>) => void;
}

/** One level of an order as it is typed, in whatever unit, and the price text that comes of it. */
export function useLevelInput(options: {
  text: string;
  onChange: (text: string) => void;
  emptyMode: SlTpInputMode;
  grid: PriceGrid;
  derive: (mode: SlTpInputMode, value: string) => number | null;
  /** What a typed level is worked out from beside the price; later prices alone don't move it. */
  derivedFrom: readonly unknown[];
}): LevelInputState {
  const { text, onChange, emptyMode, grid, derive, derivedFrom } = options;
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
    // A typed price that can't be read is no other one, and an empty field is no level, whatever its unit.
    else if (mode === "none" || mode === "price" || typed.value.trim() === "") write("");
  };

  useEffect(() => {
    if (text === written.current) return;
    written.current = text;
    setInput({ mode: text === "" ? emptyMode : "price", value: text, typed: false });
  }, [text, emptyMode]);

  const isFirst = useRef(true);
  useEffect(() => {
    if (!isFirst.current && input.typed) output(input);
    isFirst.current = false;
  }, derivedFrom);

  return {
    ...input,
    value: input.typed ? input.value : draftText(input.value, grid),
    isLost: input.typed && input.mode !== "none" && input.value !== "" && levelOf(input) === null,
    change: (patch) => {
      const next = { ...input, ...patch, typed: true };
      setInput(next);
      output(next);
    },
  };
}

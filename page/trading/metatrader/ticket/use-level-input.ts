import { useEffect, useRef, useState } from "react";
import type { SlTpInputMode } from "../maths/sl-tp-maths";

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
  digits: number;
  derive: (mode: SlTpInputMode, value: string) => number | null;
  /** What a typed level is worked out from beside the price; later prices alone don't move it. */
  derivedFrom: readonly unknown[];
}): LevelInputState {
  const { text, onChange, emptyMode, digits, derive, derivedFrom } = options;
  const [input, setInput] = useState<TypedLevel>({ mode: "price", value: text, typed: false });
  const written = useRef(text);

  const write = (next: string) => {
    written.current = next;
    if (next !== text) onChange(next);
  };
  const output = ({ mode, value }: TypedLevel) => {
    const price = derive(mode, value);
    if (price !== null) write(price.toFixed(digits));
    // A typed price that can't be read is no other one.
    else if (mode === "none" || mode === "price") write("");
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
    isLost: input.typed && input.mode !== "none" && input.value !== "" && derive(input.mode, input.value) === null,
    change: (patch) => {
      const next = { ...input, ...patch, typed: true };
      setInput(next);
      output(next);
    },
  };
}

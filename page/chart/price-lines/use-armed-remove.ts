import { useCallback, useEffect, useRef, useState } from "react";
import type { PriceLine } from "../price-line";

const ARMED_MS = 4000;

/**
 * Handles the remove buttons of lines. If a line needs a confirmation, the first click only changes the button, and a
 * second click within a few seconds removes the line.
 */
export function useArmedRemove(lineOf: (id: string) => PriceLine | undefined) {
  const [armed, setArmed] = useState<string | null>(null);
  const latest = useRef({ lineOf, armed });
  latest.current = { lineOf, armed };
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const remove = useCallback((id: string) => {
    const line = latest.current.lineOf(id);
    const arms = Boolean(line?.confirmRemove) && latest.current.armed !== id;
    clearTimeout(timer.current);
    if (arms) timer.current = setTimeout(() => setArmed(null), ARMED_MS);
    setArmed(arms ? id : null);
    if (!arms) line?.onRemove?.();
  }, []);
  return { armed, remove };
}

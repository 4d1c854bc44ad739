import { useEffect, useState } from "react";

/** Nobody can hold back a press that was on its way for less. */
const MOVED_MS = 500;

const NONE: ReadonlySet<string> = new Set();

/** The rows that have just slid to where another one stood: what is pressed there now was meant for that one. */
export function useMovedRows(keys: readonly string[]): ReadonlySet<string> {
  const [seen, setSeen] = useState({ keys, moved: NONE });
  if (keys.length !== seen.keys.length || keys.some((key, at) => key !== seen.keys[at])) {
    const moved = keys.filter((key, at) => at < seen.keys.length && key !== seen.keys[at]);
    setSeen({ keys, moved: new Set([...seen.moved, ...moved]) });
  }
  useEffect(() => {
    if (seen.moved.size === 0) return;
    const timer = setTimeout(() => setSeen((last) => ({ ...last, moved: NONE })), MOVED_MS);
    return () => clearTimeout(timer);
  }, [seen]);
  return seen.moved;
}

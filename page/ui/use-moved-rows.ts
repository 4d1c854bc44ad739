import { type RefObject, useEffect, useState } from "react";

/** Nobody can hold back a press that was on its way for less. */
const MOVED_MS = 500;

const NONE: ReadonlySet<string> = new Set();

/**
 * The rows that have just slid to where another one stood: what is pressed there now was meant for that one. `place`
 * holds them.
 */
export function useMovedRows(keys: readonly string[], place: RefObject<Element | null>): ReadonlySet<string> {
  const [seen, setSeen] = useState({ keys, moved: NONE });
  if (keys.length !== seen.keys.length || keys.some((key, at) => key !== seen.keys[at])) {
    const moved = keys.filter((key, at) => at < seen.keys.length && key !== seen.keys[at]);
    setSeen({ keys, moved: new Set([...seen.moved, ...moved]) });
  }
  useEffect(() => followSlides(place, () => setSeen((last) => ({ ...last, moved: new Set(last.keys) }))), [place]);
  useEffect(() => {
    if (seen.moved.size === 0) return;
    const timer = setTimeout(() => setSeen((last) => ({ ...last, moved: NONE })), MOVED_MS);
    return () => clearTimeout(timer);
  }, [seen]);
  return seen.moved;
}

/** What is scrolled to its end slides down as a whole when a row or a message goes: no hand has scrolled it. */
function followSlides(place: RefObject<Element | null>, onSlide: () => void): () => void {
  const tops = new WeakMap<Element, number>();
  const onScroll = ({ target }: Event) => {
    const own = place.current;
    if (!(target instanceof Element) || !(target.contains(own) || own?.contains(target))) return;
    const before = tops.get(target) ?? 0;
    tops.set(target, target.scrollTop);
    const isCutShort = target.scrollHeight - target.clientHeight < before - 1;
    if (isCutShort) onSlide();
  };
  document.addEventListener("scroll", onScroll, { capture: true, passive: true });
  return () => document.removeEventListener("scroll", onScroll, { capture: true });
}

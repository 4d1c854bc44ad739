import { useCallback, useState } from "react";

/** What fits into a chart's header: all controls, the timeframes and a menu with the rest, or only the menu. */
export type HeaderRoom = "all" | "timeframes" | "menu";

/** The smallest widths of the header for "all" and "timeframes", in em. */
const ALL_EM = 98;
const TIMEFRAMES_EM = 54;

export function useHeaderRoom(): [ref: (header: HTMLElement | null) => (() => void) | undefined, room: HeaderRoom] {
  const [room, setRoom] = useState<HeaderRoom>("all");
  const ref = useCallback((header: HTMLElement | null) => {
    if (!header) return;
    const observer = new ResizeObserver(([entry]) => {
      // A header behind another tab has no width, so keep the last result.
      if (entry?.contentRect.width) setRoom(roomFor(entry.contentRect.width, header));
    });
    observer.observe(header);
    return () => observer.disconnect();
  }, []);
  return [ref, room];
}

function roomFor(width: number, header: HTMLElement): HeaderRoom {
  const em = width / Number.parseFloat(getComputedStyle(header).fontSize);
  if (em >= ALL_EM) return "all";
  return em >= TIMEFRAMES_EM ? "timeframes" : "menu";
}

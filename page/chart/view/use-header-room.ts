import { useCallback, useState } from "react";

/** What a chart's header has room for: every control, the timeframes with a menu for the rest, or the menu alone. */
export type HeaderRoom = "all" | "timeframes" | "menu";

/** The least widths, in heights of its text. */
const ALL_EM = 98;
const TIMEFRAMES_EM = 54;

export function useHeaderRoom(): [ref: (header: HTMLElement | null) => (() => void) | undefined, room: HeaderRoom] {
  const [room, setRoom] = useState<HeaderRoom>("all");
  const ref = useCallback((header: HTMLElement | null) => {
    if (!header) return;
    const observer = new ResizeObserver(([entry]) => {
      // Behind another tab it has no width, and keeps what it had.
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

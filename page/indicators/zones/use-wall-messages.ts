import { useCallback, useEffect, useRef, useState } from "react";
import { formatRangePrice } from "../../feeds/zones/price-range-text";
import type { WallEvent } from "../../feeds/zones/zone-tracker";
import { type Lookup, useT } from "../../texts";
import { formatUsdShort } from "../../ui";

interface Message {
  id: number;
  text: string;
}

const SHOWN_MS = 25_000;
const MOST = 3;

/** Returns the messages about walls, the newest first, and a function to add messages. A new symbol clears the list. */
export function useWallMessages(
  symbol: string,
): [messages: readonly Message[], tell: (walls: readonly WallEvent[]) => void] {
  const t = useT();
  const [messages, setMessages] = useState<readonly Message[]>([]);
  const count = useRef(0);
  const timers = useRef(new Set<ReturnType<typeof setTimeout>>()).current;
  useEffect(() => () => timers.forEach(clearTimeout), [timers]);
  useEffect(() => () => setMessages([]), [symbol]);

  const tell = useCallback(
    (walls: readonly WallEvent[]) => {
      const added = walls.map((wall) => ({ id: ++count.current, text: wallText(wall, t) }));
      setMessages((before) => [...added, ...before].slice(0, MOST));
      const timer = setTimeout(() => {
        timers.delete(timer);
        setMessages((before) => before.filter((message) => !added.includes(message)));
      }, SHOWN_MS);
      timers.add(timer);
    },
    [t, timers],
  );
  return [messages, tell];
}

export const wallText = ({ end, side, price, usdBefore, usdNow }: WallEvent, t: Lookup): string =>
  t(end === "pulled" ? "zones.wandWeg" : "zones.wandAbgearbeitet", {
    name: t(side === "ask" ? "zones.wandVerkauf" : "zones.wandKauf"),
    preis: formatRangePrice(price),
    betrag: `${formatUsdShort(usdBefore)} → ${formatUsdShort(usdNow)}`,
  });

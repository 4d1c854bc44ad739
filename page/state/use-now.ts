import { useEffect, useState, useSyncExternalStore } from "react";
import { BeatView } from "./beat";
import { SharedPush } from "./shared-push";
import { wallNow } from "./when";

/** Returns the time of the computer's clock, and renders the component again every `everyMs`. */
export function useNow(everyMs = 1000): number {
  const [now, setNow] = useState(wallNow);
  useEffect(() => {
    const view = new BeatView(() => setNow(wallNow()));
    const timer = setInterval(() => view.changed(), everyMs);
    return () => {
      clearInterval(timer);
      view.end();
    };
  }, [everyMs]);
  return now;
}

/** Checks every 10 s whether a new day has begun, so that dates and daily figures are drawn again at midnight. */
const days = new SharedPush<null>((tell) => {
  const timer = setInterval(tell, 10_000, null);
  return () => clearInterval(timer);
});
const followDays = (redraw: () => void) => days.add(redraw);
const lastMidnight = () => new Date(wallNow()).setHours(0, 0, 0, 0);

/** Returns the time in ms at which today began. */
export const useToday = (): number => useSyncExternalStore(followDays, lastMidnight);

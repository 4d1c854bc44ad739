import { useEffect, useState, useSyncExternalStore } from "react";
import { BeatView } from "./beat";
import { SharedPush } from "./shared-push";
import { wallNow } from "./when";

/** The time of day, told anew each second or as seldom as the view needs it. */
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

/** Whatever names a time or counts a day is drawn anew when the next one begins. */
const days = new SharedPush<null>((tell) => {
  const timer = setInterval(tell, 10_000, null);
  return () => clearInterval(timer);
});
const followDays = (redraw: () => void) => days.add(redraw);
const lastMidnight = () => new Date(wallNow()).setHours(0, 0, 0, 0);

/** The midnight in ms that today began with. */
export const useToday = (): number => useSyncExternalStore(followDays, lastMidnight);

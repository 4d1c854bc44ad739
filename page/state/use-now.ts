import { useEffect, useState } from "react";
import { BeatView } from "./beat";

/** The time of day, told anew each second or as seldom as the view needs it. */
export function useNow(everyMs = 1000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const view = new BeatView(() => setNow(Date.now()));
    const timer = setInterval(() => view.changed(), everyMs);
    return () => {
      clearInterval(timer);
      view.end();
    };
  }, [everyMs]);
  return now;
}

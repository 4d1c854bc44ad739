import { useSyncExternalStore } from "react";
import { SharedPush } from "./shared-push";

/** Whatever names a time or counts a day is drawn anew when the next one begins. */
const days = new SharedPush<null>((tell) => {
  const timer = setInterval(tell, 10_000, null);
  return () => clearInterval(timer);
});
const followDays = (redraw: () => void) => days.add(redraw);
const lastMidnight = () => new Date().setHours(0, 0, 0, 0);

/** The midnight in ms that today began with. */
export const useToday = (): number => useSyncExternalStore(followDays, lastMidnight);

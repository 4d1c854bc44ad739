import { readText, readTexts, writeText } from "../../state/storage/local-storage";

const BANNER_MINI_KEY = "kestrova-kalenderbanner-mini";
const DISMISSED_NEWS_KEY = "brantel-terminal-dismissed-news-events";
const NEWS_DISPLAY_COUNT_KEY = "brantel-terminal-news-display-count";

/**
 * The terminal remembers this many countdowns that the user has closed. There are always fewer current events, so only
 * outdated countdowns are forgotten.
 */
const MOST_KEPT = 200;

export const DISPLAY_COUNTS = ["1", "2", "all"] as const;
type DisplayCount = (typeof DISPLAY_COUNTS)[number];

export const isBannerMinimised = (): boolean => readText(BANNER_MINI_KEY) === "1";
export const saveBannerMinimised = (isMini: boolean) => void writeText(BANNER_MINI_KEY, isMini ? "1" : "0");

/**
 * Returns the countdowns that the user has closed, each as "<event id>:<status>". A countdown appears again when the
 * event's status changes.
 */
export const readDismissedNewsEvents = () => readTexts(DISMISSED_NEWS_KEY);
export const writeDismissedNewsEvents = (dismissed: ReadonlySet<string>) =>
  void writeText(DISMISSED_NEWS_KEY, JSON.stringify([...dismissed].slice(-MOST_KEPT)));

export function readNewsDisplayCount(): DisplayCount {
  const stored = readText(NEWS_DISPLAY_COUNT_KEY);
  return DISPLAY_COUNTS.find((count) => count === stored) ?? "1";
}
export const saveNewsDisplayCount = (count: DisplayCount) => void writeText(NEWS_DISPLAY_COUNT_KEY, count);

import { createContext } from "react";

/**
 * The column at the top of a chart in which everything that has something to say stands below each other; null outside
 * of a chart.
 */
export const ChartNoticeContext = createContext<HTMLElement | null>(null);

import { createContext } from "react";

/** The element at the top of a chart in which all notices appear, one below the other. Null outside of a chart. */
export const ChartNoticeContext = createContext<HTMLElement | null>(null);

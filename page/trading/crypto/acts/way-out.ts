/**
 * From where a trader gets out of something. Every act demands it of who asks, for `ways-out.test.tsx` alone: it holds a play
 * for each, and lets no two places go by one name.
 */
export type WayOut =
  | "the order panel's list"
  | "the order panel's sale of coins"
  | "the position's row"
  | "the position's stops dialog"
  | "the pill on the chart"
  | "an entry on the chart"
  | "an order's X on the chart"
  | "a stop order's X on the chart"
  | "the X of coins that are offered"
  | "the list of pending orders"
  | "the notice of a run that has ended";

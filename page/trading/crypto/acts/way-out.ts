/**
 * The places where a user can close a position, sell coins or cancel an order. The functions for this require the name
 * of the place, so that `ways-out.test.tsx` can check that each place has a test of its own.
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

/**
 * The longest time until the server's answers contain a change that the server has already confirmed or reported. This
 * applies to the user's own data at the server, to that of an exchange account, and to MetaTrader's open positions.
 *
 * Keep this shorter than `LEAVES_WITHIN_MS` in `trading/commands/press.ts`. Otherwise, an order that the user moves may
 * be cancelled, but not placed again.
 */
export const LIST_LAG_MS = 3000;

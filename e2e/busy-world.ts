import { KNOWS_TERMINAL } from "../scripts/shell.mjs";
import { type Terminal as MetaTrader, TERMINALS } from "../standins/bridge/terminals";
import type { World } from "../standins/world";
import { type LaunchOptions, NOON } from "./terminal";

const SYMBOLS = ["XAUUSD", "EURUSD", "GBPUSD", "USDJPY", "BTCUSD", "US30", "NAS100", "DAX40", "ETHUSD", "AUDUSD"];
const LONG_NAME = "Internationale Handelsgesellschaft für Devisen und Rohstoffe, Zweigstelle";
const INDICATORS = "sma ema bb supertrend pivots vwap rsi macd atr ttm_squeeze wma dema keltner adx obv".split(" ");

const [first, second] = TERMINALS as [MetaTrader, MetaTrader];
const more = Array.from({ length: 10 }, (_, index): MetaTrader => {
  const name = `${LONG_NAME} ${index + 1}`;
  const terms = { ...first.terms, deposit: 10_000_000 };
  return { ...first, name, path: `C:\\Program Files\\${name}\\terminal64.exe`, terms, symbols: { count: 2_000 } };
});
const indicators = INDICATORS.map((defId) => ({ id: defId, defId, params: {}, colors: {}, widths: {} }));

/** Launch options for a user with a year of trades and data, who also has many accounts, positions and indicators. */
export const BUSY_USER: LaunchOptions = {
  now: NOON,
  full: true,
  terminals: [first, second, ...more],
  connected: 2 + more.length,
  storage: {
    ...KNOWS_TERMINAL,
    "brantel-indicators-v1": { state: { byPanel: { "chart-main": indicators } }, version: 1 },
  },
  past: trade,
};

/** Adds 150 positions and 80 pending orders. */
function trade(world: World): void {
  const { accounts } = world;
  const ids = accounts.connections().map(({ id }) => id);
  for (const id of ids) accounts.pay(id, 20_000_000);
  const done = (answer: { success: boolean; message: string }) => {
    if (!answer.success) throw new Error(answer.message);
  };
  for (let number = 0; number < 150; number++) {
    const isGold = number < 30;
    // Move the price only a little, so that the gold positions have similar entry prices.
    if (isGold) world.market.move("XAUUSD", number % 2 ? 4 : -2.5);
    done(
      accounts.trade({
        connection_id: (isGold ? ids[0] : ids[number % ids.length]) as string,
        command_id: `busy-${number}`,
        action: number % 3 ? "buy" : "sell",
        symbol: isGold ? "XAUUSD" : (SYMBOLS[number % SYMBOLS.length] as string),
        volume: 0.1 + (number % 5) / 10,
      }),
    );
  }
  const [account = ""] = ids;
  const { bid } = accounts.quote(account, "XAUUSD");
  for (let number = 0; number < 80; number++) {
    const isBuy = number % 2 === 1;
    const price = Math.round((bid + (isBuy ? -1 : 1) * (5 + number)) * 100) / 100;
    done(accounts.place(account, { symbol: "XAUUSD", type: isBuy ? "buy_limit" : "sell_limit", volume: 0.1, price }));
  }
}

import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult } from "../../../src/page-api/types";
import { BrokerStore } from "../../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../../state/server/auth-store";
import { installHost } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { t } from "../../texts";
import { toast } from "../../ui";
import { CryptoPositionsSection } from "../open-positions/CryptoPositionsSection";
import { TradePanel } from "../TradePanel";
import { closePosition } from "./acts/close-position";
import { ASKER } from "./acts/test-account";
import { MakerEntryStore } from "./maker-store";
import { keepRule } from "./pair/kept-rules";
import { CryptoFormsStore } from "./panel/crypto-form";
import { TranchenStore } from "./tranchen-view-store";

const connectionOf = (exchange: string): Connection => ({
  id: `crypto-${exchange}`,
  platform: "crypto",
  label: exchange,
  broker: exchange,
  state: "connected",
  enabled: true,
  local: true,
});
const EXCHANGES = ["kraken", "binance", "okx", "bybit"];
const [KRAKEN] = EXCHANGES.map(connectionOf) as [Connection];

/** Each row: the coin, its price, the decimals of the price, and the decimals of a size. */
const COINS: [string, number, number, number][] = [
  ["PEPE", 0.000018312, 9, 0],
  ["SHIB", 0.000021633, 9, 0],
  ["VET", 0.043918, 6, 0],
  ["DOGE", 0.3409, 5, 0],
  ["ADA", 0.9113, 4, 0],
  ["XRP", 2.3042, 4, 0],
  ["LINK", 22.413, 3, 1],
  ["SOL", 190.22, 2, 1],
  ["ETH", 3451.07, 2, 3],
  ["BTC", 95_412.4, 1, 4],
  ["PAXG", 2684.31, 2, 8],
];

interface Position {
  symbol: string;
  size: number;
  [more: string]: unknown;
}

/** The only position of the account. The exchange fills every order at the coin's price. */
let position: Position | null;
let isMetaAway: boolean;
/** How the exchange reports that trading is suspended: in the pair's rules ("told"), or by rejecting the pair. */
let rests: "told" | "unlisted" | null;
/** The server's answers to requests for these routes. Default: answers that fit `position`. */
let answers: Record<string, object>;
let sent: Record<string, unknown>[];
let coin: (typeof COINS)[number];

function serve({ url, method, body }: ApiFetchRequest): ApiFetchResult {
  const [name, price, pricePrecision, quantityPrecision] = coin;
  const { pathname, searchParams } = new URL(url);
  const path = pathname.replace("/api/crypto/trade/", "");
  const ok = (data: object) => ({ status: 200, ok: true, data });
  const pair = `${name}USDT`;
  if (method === "POST" && path !== "position-tpsl") {
    const order = body as { action: string; size: string };
    sent.push(order);
    const size = Number(((position?.size ?? 0) + (order.action === "open" ? 1 : -1) * Number(order.size)).toFixed(8));
    const prices = { openPriceAvg: price, markPrice: 1.002 * price, liquidationPrice: 0.904 * price };
    const terms = { holdSide: "long", leverage: 10, marginMode: "isolated", cTime: "7", unrealizedPL: 0 };
    position = size > 0 ? { ...prices, ...terms, symbol: pair, size, available: size } : null;
    return ok({ orderId: "1" });
  }
  if (method === "POST") {
    sent.push(body as Record<string, unknown>);
    return ok({ ok: true });
  }
  const answer = answers[path];
  if (answer) return ok(answer);
  if (path === "meta") {
    if (isMetaAway) return { status: 429, ok: false, data: { error: "rate_limited" } };
    if (rests === "unlisted") return { status: 400, ok: false, data: { error: "unknown_symbol" } };
    const step = 10 ** -quantityPrecision;
    const rule = { pricePrecision, quantityPrecision, minTradeAmount: step, minTradeUsdt: 5, maxLeverage: 50 };
    const market = searchParams.get("market");
    const futures = { marginMode: "isolated", leverage: { long: 10, short: 10 }, availableUsdt: 5000 };
    return ok({ market, symbol: pair, exchange: "kraken", rule: { ...rule, baseCoin: name, online: !rests }, futures });
  }
  if (path === "positions")
    return ok({
      ok: true,
      exchange: "kraken",
      futures: { positions: position ? [position] : [] },
      spot: { assets: [] },
    });
  if (path === "position-tpsl" || path === "plan-order") return ok({ ok: true, exchange: "kraken", plans: [] });
  if (path === "orders") return ok({ ok: true, exchange: "kraken", orders: [] });
  return path === "/api/crypto/tpsl-schalter" ? ok({ aktiv: false }) : { status: 404, ok: false };
}

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  [position, isMetaAway, rests, answers, sent] = [null, false, null, {}, []];
  MakerEntryStore.getState().zurueck();
  installHost({ api: { fetch: async (request) => serve(request) } });
  vi.stubGlobal("fetch", async (url: string) => {
    const [name, price] = coin;
    const isOwn = new URL(url).searchParams.get("symbol") === `${name}USDT`;
    const ticker = { symbol: `${name}USDT`, bidPr: String(price), askPr: String(price), ts: String(Date.now()) };
    return isOwn ? Response.json({ code: "00000", data: [ticker] }) : Response.json({}, { status: 400 });
  });
  AuthStore.setState({ authenticated: true, userId: crypto.randomUUID() });
});
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  clearCryptoCatalogue();
  AuthStore.setState({ authenticated: false, userId: null });
  CryptoFormsStore.setState({ byPanel: new Map() });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const settle = (ms = 50) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = async (button: HTMLElement) => {
  fireEvent.click(button);
  await settle(200);
};

async function acceptLeverage() {
  const dialog = within(screen.getByRole("alertdialog"));
  fireEvent.click(dialog.getAllByRole("checkbox")[0] as HTMLElement);
  await press(dialog.getByRole("button", { name: /^Verstanden/ }));
}

/**
 * Shows ticket and positions for Kraken, one of four linked exchanges. Only Bitget's prices are public in this test.
 */
async function open(of: (typeof COINS)[number]) {
  coin = of;
  for (const exchange of EXCHANGES) setCryptoCatalogue([`${of[0]}USDT`], [`${of[0]}USDT`], exchange);
  const store = BrokerStore.getState();
  store.setConnections(EXCHANGES.map(connectionOf));
  store.setBinding(`${of[0]}USD`, { connectionId: KRAKEN.id, broker: "kraken", platform: "crypto" });
  SymbolGroupStore.getState().setGroupSymbol("blue", `${of[0]}USD`);
  localStorage.setItem("cryptoTrade.markt:trade", "futures");
  render(
    <>
      <TradePanel panelId="trade" />
      <CryptoPositionsSection panelId="positions" exchange="kraken" connection={KRAKEN} />
    </>,
  );
  await settle(200);
  return within(screen.getByRole("region", { name: "kraken" }));
}

test.each(COINS)("%s can be bought for dollars, protected by a stop, half closed and fully closed", async (...of) => {
  const [name, price, pricePrecision, quantityPrecision] = of;
  const positions = await open(of);
  fireEvent.change(screen.getByRole("textbox", { name: "Einsatz / Marge (USDT)" }), { target: { value: "200" } });
  await press(screen.getByRole("button", { name: /^Order senden/ }));
  await acceptLeverage();
  const step = 10 ** -quantityPrecision;
  const bought = Number(sent[0]?.size);
  expect(Math.abs(bought - 2000 / price)).toBeLessThanOrEqual(step);
  await settle(7000);

  expect(document.body.textContent).not.toMatch(/\de-\d/);
  const cells = positions.getAllByRole("cell").map(({ textContent }) => Number(textContent?.replace("Liq ", "")));
  for (const level of [price, 1.002 * price, 0.904 * price]) {
    expect(cells.some((read) => Math.abs(read / level - 1) < 0.0005)).toBe(true);
  }

  await press(positions.getByRole("button", { name: "SL/TP" }));
  const form = within(screen.getByRole("dialog"));
  const trigger = form.getByRole<HTMLInputElement>("textbox", { name: t("chart.tpsl.priceLabel") });
  fireEvent.keyDown(trigger, { key: "ArrowUp" });
  expect(trigger.value.split(".")[1]?.length).toBeLessThanOrEqual(pricePrecision);
  fireEvent.keyDown(trigger, { key: "ArrowDown" });
  await press(form.getByRole("button", { name: t("chart.tpsl.confirm") }));
  const stop = Number(sent[1]?.triggerPrice);
  expect(Math.abs(stop - 0.99 * 1.002 * price)).toBeLessThanOrEqual(10 ** -pricePrecision);

  await press(positions.getByRole("button", { name: /^½/ }));
  await press(positions.getByRole("button", { name: "Ausführen" }));
  expect(Math.abs(Number(sent[2]?.size) - bought / 2)).toBeLessThanOrEqual(step);
  await settle(7000);
  await press(positions.getByRole("button", { name: /^Schliessen/ }));
  await press(positions.getByRole("button", { name: "Ausführen" }));
  expect([name, position]).toEqual([name, null]);
});

const TERMS = { holdSide: "long", leverage: 10, marginMode: "isolated", cTime: "7", unrealizedPL: 0 };
const held = { ...TERMS, symbol: "TONUSDT", size: 12.35, available: 12.35, openPriceAvg: 5.4, markPrice: 5.4 };
const TON_RULE = { pricePrecision: 3, quantityPrecision: 1, minTradeAmount: 0.1, minTradeUsdt: 5 };

test("a whole position can be closed without the pair's rules, and stored rules are enough for a half or a stop", async () => {
  isMetaAway = true;
  position = held;
  const positions = await open(["TON", 5.412, 3, 1]);
  const execute = () => positions.getByRole<HTMLButtonElement>("button", { name: "Ausführen" });
  await press(positions.getByRole("button", { name: /^½/ }));
  expect(execute().disabled).toBe(true);
  await press(positions.getByRole("button", { name: /^Schliessen/ }));
  await press(execute());
  expect(sent).toMatchObject([{ action: "close", size: "12.35" }]);

  position = held;
  await settle(20_000);
  await press(positions.getByRole("button", { name: "SL/TP" }));
  const dialog = within(screen.getByRole("dialog"));
  dialog.getByText(t("cryptoTrade.err.rulesUnread", { symbol: "TONUSDT" }));
  await press(dialog.getByRole("button", { name: t("chart.tpsl.cancel") }));

  keepRule("kraken", "TONUSDT", "futures", TON_RULE);
  await settle(20_000);
  await press(positions.getByRole("button", { name: /^½/ }));
  await press(execute());
  expect(sent[1]).toMatchObject({ action: "close", size: "6.1" });

  await press(positions.getByRole("button", { name: "SL/TP" }));
  await press(within(screen.getByRole("dialog")).getByRole("button", { name: t("chart.tpsl.confirm") }));
  expect(sent[2]).toMatchObject({ symbol: "TONUSDT", triggerPrice: "5.368" });
});

test("an order below the exchange's smallest contract says that, and the panel shows what the contract costs", async () => {
  const rule = { pricePrecision: 1, quantityPrecision: 2, sizeStep: "0.01", minTradeAmount: 0.01, baseCoin: "BTC" };
  const futures = { marginMode: "isolated", leverage: { long: 10, short: 10 }, availableUsdt: 5000 };
  const meta = { market: "futures", symbol: "BTCUSDT", exchange: "kraken", futures };
  answers.meta = { ...meta, rule: { ...rule, online: true } };
  await open(["BTC", 95_412.4, 1, 2]);
  screen.getByText(t("cryptoTrade.minNotice", { amount: "0.01", coin: "BTC", usdt: 955 }));
  fireEvent.change(screen.getByRole("textbox", { name: "Einsatz / Marge (USDT)" }), { target: { value: "50" } });
  await press(screen.getByRole("button", { name: /^Order senden/ }));
  await acceptLeverage();
  expect([sent, toast.list().map(({ text }) => text)]).toEqual([[], [t("cryptoTrade.err.tooSmall")]]);
});

test("if the exchange doesn't report the highest leverage, the account's own one stays selected", async () => {
  const rule = { pricePrecision: 1, quantityPrecision: 4, minTradeAmount: 0.0001, maxLeverage: null, online: true };
  const futures = { marginMode: "isolated", leverage: { long: 10, short: 10 }, availableUsdt: 5000 };
  answers.meta = { market: "futures", symbol: "BTCUSDT", exchange: "kraken", futures, rule };
  await open(["BTC", 95_412.4, 1, 4]);
  await press(screen.getByRole("button", { name: t("cryptoTrade.setLeverage") }));
  await acceptLeverage();
  expect(sent).toMatchObject([{ leverage: 10 }]);
});

test("a position can be closed if the exchange doesn't say how many of its coins are available", async () => {
  position = { ...held, available: null };
  const positions = await open(["TON", 5.412, 3, 1]);
  await press(positions.getByRole("button", { name: /^Schliessen/ }));
  await press(positions.getByRole("button", { name: "Ausführen" }));
  expect(sent).toMatchObject([{ action: "close", size: "12.35" }]);
});

test("a position without a leverage is shown without gaps in the texts", async () => {
  position = { ...held, leverage: null };
  const positions = await open(["TON", 5.412, 3, 1]);
  const shown = () => document.body.textContent;
  expect(shown()).toContain("—× · ");
  await press(screen.getByRole("radio", { name: t("cryptoTrade.actionClose") }));
  expect(shown()).toContain("Long 12.35 · —×");
  await press(positions.getByRole("button", { name: /^Schliessen/ }));
  expect(positions.getByRole("alertdialog").textContent).toContain("12.35 LONG (—×)");
});

test("without the pair's rules, no price of a cheap coin is rounded to 0.00", async () => {
  isMetaAway = true;
  const [symbol, size, price, stop] = ["BONKUSDT", 1_000_000, 0.000018312, 0.000017654];
  const long = { ...held, symbol, size, available: size, openPriceAvg: price, markPrice: price };
  const plan = { orderId: "9", symbol, planType: "pos_loss", triggerPrice: stop, size, holdSide: "long" };
  const entry = { id: "1", zeitMs: Date.now(), preis: price, menge: size, gebuehr: null };
  const assets = [{ coin: "BONK", available: size, valueUsdt: size * price }];
  answers = {
    positions: { ok: true, exchange: "kraken", futures: { positions: [long] }, spot: { assets } },
    "position-tpsl": { ok: true, exchange: "kraken", plans: [plan] },
    einstiege: { seiten: [{ seite: "long", einstiege: [entry], positionsGroesse: size, unerklaert: 0 }] },
    holdings: { fills: [{ side: "buy", price, baseAmount: size }], fillsSupported: true },
  };
  TranchenStore.getState().setzeAktiv(true);
  const positions = await open(["BONK", price, 9, 0]);
  const shown = () => document.body.textContent;
  expect(shown()).toContain(`${t("cryptoTrade.holdings.avgEntry")}0.000018312`);
  expect(shown()).toContain("+0.00 USDT (+0.00 %)");
  await press(screen.getByRole("radio", { name: t("cryptoTrade.actionClose") }));
  expect(shown()).toContain("@ 0.000018312");
  await press(positions.getByRole("button", { name: "SL/TP" }));
  expect(shown()).toContain("SL 0.000017654");
});

test.each([
  [0.0014165764, "0.001416"],
  [12_349.9, "12340"],
  [0.3 - 0.1, "0.2"],
  // The exchange took its fee from the coins, but doesn't report it.
  [0.4995, "0.4995", 0.5],
  // Most of the coins weren't bought at this exchange.
  [0.5, "0.5", 0.1],
  // The other coins are reserved by an open order.
  [0.97, "1", 1, 1],
])("with %s available coins, the holding is shown as %s", async (free, shown, bought = free, total = free) => {
  // The server's price is slightly older than the terminal's.
  const assets = [{ coin: "BTC", available: free, valueUsdt: total * 95_500 }];
  answers = {
    positions: { ok: true, exchange: "kraken", futures: { positions: [] }, spot: { assets } },
    holdings: { fills: [{ side: "buy", price: 95_412.4, baseAmount: bought }], fillsSupported: true },
  };
  await open(["BTC", 95_412.4, 1, 6]);
  screen.getByRole("heading", { name: `${t("cryptoTrade.holdings.title")} ${shown} BTC` });
});

test.each([
  ["lacks coins that were moved to a wallet", 0.5, 0.5, "Mein Bestand 0.5 BTC", "G/V offen+2'706.20 USDT"],
  ["isn't shown as 0 while the account doesn't list the first purchase yet", 0, 0, undefined, ""],
  ["contains coins that an open order reserves, even without a price", 0, 1, "Mein Bestand 1 BTC", "G/V offen—"],
])("the holding %s", async (_, free, total, shown, result) => {
  const price = 95_412.4;
  if (result.endsWith("—")) vi.stubGlobal("fetch", async () => Response.json({}, { status: 400 }));
  const assets = [{ coin: "BTC", available: free, valueUsdt: total * price }];
  answers = {
    positions: { ok: true, exchange: "kraken", futures: { positions: [] }, spot: { assets } },
    holdings: { fills: [{ side: "buy", price: 90_000, baseAmount: 1 }], fillsSupported: true },
  };
  await open(["BTC", price, 1, 6]);
  expect(screen.queryByRole("heading", { name: /^Mein Bestand/ })?.textContent).toBe(shown);
  expect(document.body.textContent).toContain(result);
});

test("after all coins were sold, the result is shown, even if a rest worth less than a cent is left", async () => {
  const assets = [{ coin: "ETH", available: 0.00000157, valueUsdt: 0.01 }];
  const fills = [
    { side: "buy", price: 5203, baseAmount: 0.03839157 },
    { side: "sell", price: 5193, baseAmount: 0.03839 },
  ];
  answers = {
    positions: { ok: true, exchange: "kraken", futures: { positions: [] }, spot: { assets } },
    holdings: { fills, fillsSupported: true },
  };
  await open(["ETH", 5200, 2, 5]);
  screen.getByRole("heading", { name: `${t("cryptoTrade.holdings.title")} 0.00000157 ETH` });
  expect(document.body.textContent).toContain(`${t("cryptoTrade.holdings.realized")}−0.38 USDT`);
});

test.each(["told", "unlisted"] as const)(
  "while trading is suspended (%s), positions are closed at the market price, not by a maker run",
  async (how) => {
    position = held;
    MakerEntryStore.getState().setze({ aktivSchliessen: true });
    const positions = await open(["TON", 5.412, 3, 1]);
    rests = how;
    await settle(12_000);
    await press(positions.getByRole("button", { name: /^½/ }));
    expect(positions.getByText(/zum Marktpreis\?$/)).toBeTruthy();
    await press(positions.getByRole("button", { name: "Ausführen" }));
    await settle(7000);
    const rest = { exchange: "kraken", symbol: "TONUSDT", holdSide: "long", cTime: "7" } as const;
    act(() => closePosition(rest, ASKER));
    await settle(200);
    const order = { action: "close", orderType: "market" };
    expect(sent).toMatchObject([
      { ...order, size: "6.1" },
      { ...order, size: "6.25" },
    ]);
  },
);

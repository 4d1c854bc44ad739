import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeAccountEvent } from "../../../src/page-api/types";
import { DrawingsStore } from "../../chart/drawings/drawings-store";
import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { AccountClockStore } from "../../state/accounts/account-clock";
import { BrokerStore } from "../../state/accounts/broker-store";
import { placeholderSymbol } from "../../state/accounts/symbols/read-symbols";
import { AuthStore } from "../../state/server/auth-store";
import { installHost, later, pushChannel, serverOf } from "../../state/test-host";
import { forgetPanel } from "../../state/trade-route/forget-panel";
import type { Connection } from "../../state/types";
import { onEvent } from "../../state/window-events";
import { SymbolGroupStore } from "../../state/workspace/symbol-groups-store";
import { CoachPanel } from "./CoachPanel";

const EXCHANGE: Connection = {
  id: "crypto-bitget",
  platform: "crypto",
  label: "Bitget",
  broker: "bitget",
  state: "connected",
  enabled: true,
  local: true,
};
const ACCOUNT: Connection = { ...EXCHANGE, id: "mt-1", platform: "mt5", label: "Demo", broker: "Nordwind" };
const position = (symbol: string, holdSide: "long" | "short", more = {}) => ({
  symbol,
  holdSide,
  size: 2,
  openPriceAvg: 100,
  marginSize: 50,
  unrealizedPL: 1.5,
  ...more,
});
const plan = (symbol: string, planType: string, triggerPrice: number, more = {}) => ({
  orderId: `${planType}${triggerPrice}`,
  symbol,
  planType,
  triggerPrice,
  holdSide: "long",
  ...more,
});

const FIRST_BAR = 1_700_002_800;
const PRICES = { open: 5, high: 5, low: 5, close: 5 };

let reply: () => unknown;
let plans: () => unknown;
let questions: Record<string, unknown>[];
let deals: () => unknown;
let positions: () => unknown;
let figures: ReturnType<typeof pushChannel<BridgeAccountEvent>>;

beforeEach(() => {
  vi.stubGlobal("fetch", async () => new Response("null"));
  questions = [];
  reply = () => ({ text: "Gut." });
  plans = () => ({ ok: true, plans: [] });
  deals = () => ({ ok: true, result: { deals: [] } });
  positions = () => [position("BTCUSDT", "long"), position("ETHUSDT", "long"), position("ETHUSDT", "short")];
  figures = pushChannel();
  const server = serverOf({
    "/api/ai/coach": ({ body }) => {
      questions.push(body as Record<string, unknown>);
      return reply();
    },
    "/api/crypto/trade/position-tpsl": () => plans(),
    "/api/crypto/trade/positions": () => ({
      ok: true,
      spot: { assets: [{ coin: "USDT", available: 1, valueUsdt: 1000 }] },
      futures: { positions: positions() },
      konto: { guthabenUsdt: 500 },
    }),
    // The bars of an account on another computer.
    "/api/market/history": ({ url }) =>
      url.includes("symbol=GOLD.m&tf=H1") && {
        bars: Array.from({ length: 30 }, (_, at) => ({ ...PRICES, time: FIRST_BAR + at * 3600 })),
      },
  });
  installHost({
    api: server,
    app: { getVersion: async () => "1.2.3", logsTail: async (lines) => [`${lines} lines`] },
    bridge: { historyDeals: async () => deals() as never, onAccount: figures.on },
  });
  AuthStore.setState({ authenticated: true, loading: false, userId: "anna" });
  BrokerStore.getState().resetBrokerAuswahl();
  SymbolGroupStore.getState().setGroupSymbol("blue", "XAUUSD");
  render(<CoachPanel />);
});
afterEach(() => {
  cleanup();
  forgetPanel("coach");
});

const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>("button", { name });
const field = () => screen.getByRole<HTMLInputElement>("textbox");
async function ask(text: string) {
  fireEvent.change(field(), { target: { value: text } });
  fireEvent.submit(field());
  await answered();
}
const answered = () => vi.waitFor(() => expect(button("Fehler-Check").disabled).toBe(false));
const lastContext = () => questions.at(-1)?.context as Record<string, unknown>;

test("a conversation continues after the panel was rendered again, and includes failed answers", async () => {
  await ask("  ");
  expect(questions).toEqual([]);
  await ask(" Kaufen? ");
  expect(questions[0]).toMatchObject({ mode: "ask", question: "Kaufen?", history: [], locale: "de" });
  reply = () => Promise.reject(429);
  await ask("Jetzt?");
  expect(questions[1]?.history).toEqual([
    { role: "user", content: "Kaufen?" },
    { role: "assistant", content: "Gut." },
  ]);
  expect(screen.getByRole("log").textContent).toContain("Zu viele Anfragen");
  reply = () => ({ text: "\nAKTIONEN: trade.closeAll" });
  await ask("Und nun?");
  expect(screen.getByRole("log").textContent).toContain("Fehler — bitte erneut versuchen.");

  // Moving the panel to another layout renders it again.
  cleanup();
  render(<CoachPanel />);
  await ask("Noch da?");
  expect(questions.at(-1)?.history).toContainEqual({ role: "user", content: "Kaufen?" });
});

test("a suggested command runs only when the user clicks it", async () => {
  const commands: string[] = [];
  const stop = onEvent("brantel:coach-command", ({ command }) => commands.push(command));
  reply = () => ({ text: "Schau.\nAKTIONEN: auth.logout | chart.open:btcusd:h4 | panels.toggleNews", truncated: true });
  await ask("Was nun?");
  expect([commands, screen.getByRole("log").textContent]).toEqual([[], expect.stringContaining("abgeschnitten")]);
  fireEvent.click(button("Chart öffnen: BTCUSD H4"));
  expect(commands).toEqual(["chart.open:BTCUSD:H4"]);
  expect(screen.queryByRole("button", { name: "News" })).toBeNull();
  stop();
});

test("only one request runs at a time", async () => {
  const answer = later<unknown>();
  reply = () => answer.promise;
  fireEvent.click(button(/Was spricht aktuell/));
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  fireEvent.change(field(), { target: { value: "Und?" } });
  fireEvent.submit(field());
  expect([button("Fehler-Check").disabled, field().value]).toEqual([true, "Und?"]);
  answer.settle({ text: "Nichts." });
  await answered();
  expect(questions).toHaveLength(1);
});

test.each([
  ["arrives although the panel was minimised or moved meanwhile", () => {}, "Der Trend."],
  ["is dropped if the panel was closed meanwhile", () => forgetPanel("coach"), null],
])("the coach's answer %s", async (_, leave, shown) => {
  const answer = later<unknown>();
  reply = () => answer.promise;
  fireEvent.click(button(/Was spricht aktuell/));
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  cleanup();
  leave();
  answer.settle({ text: "Der Trend." });
  await new Promise((resolve) => setTimeout(resolve, 50));
  render(<CoachPanel />);
  await answered();
  expect(screen.queryByText("Der Trend.")?.textContent ?? null).toBe(shown);
});

test("the user's positions are not sent after the panel was closed", async () => {
  const bars = later<Response>();
  vi.stubGlobal("fetch", () => bars.promise);
  SymbolGroupStore.getState().setGroupSymbol("blue", "BTCUSD");
  fireEvent.click(button(/Bewerte meine offenen/));
  cleanup();
  forgetPanel("coach");
  bars.settle(new Response("null"));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(questions).toEqual([]);
});

test("the coach gets the whole balance of an exchange account, and only stops that certainly belong to a position", async () => {
  act(() => BrokerStore.setState({ connections: [EXCHANGE], activeBroker: EXCHANGE }));
  const points = [{ time: 1_700_000_000.4, price: 5 }];
  const drawing = { type: "horizontal", panelId: "chart", color: "#fff", points } as const;
  DrawingsStore.getState().addDrawing({ ...drawing, symbol: "xauusd" });
  DrawingsStore.getState().addDrawing({ ...drawing, symbol: "XAUUSD", points: [{ time: 1_700_000_000, price: 0 }] });
  plans = () => ({
    ok: true,
    plans: [
      plan("BTCUSDT", "loss_plan", 90),
      plan("BTCUSDT", "pos_loss", 95),
      plan("BTCUSDT", "profit_plan", 120),
      plan("btcusdt", "pos_profit", 110),
      plan("ETHUSDT", "loss_plan", 90),
    ],
  });
  await ask("Wie stehe ich?");
  const unknown = { symbol: "ETHUSDT", sl: null, tp: null, stopsUnknown: true };
  expect(lastContext()).toMatchObject({
    broker: "Bitget",
    account: { balance: 1500, equity: 1504.5, profit: 4.5, currency: "USDT" },
    positions: [
      { symbol: "BTCUSDT", side: "buy", volume: 2, entry: 100, sl: 95, tp: 110, stopsUnknown: false },
      { ...unknown, side: "buy" },
      { ...unknown, side: "sell" },
    ],
    drawings: [{ type: "horizontal", points: [{ time: 1_700_000_000, price: 5 }] }],
    ui: { activeBroker: "bitget", appVersion: "1.2.3" },
  });
  plans = () => Promise.reject(500);
  await ask("Und jetzt?");
  expect(lastContext().positions).toMatchObject([{ sl: null, stopsUnknown: true }, unknown, unknown]);
});

test("if an exchange doesn't answer, the coach gets no other account's balance, and the user reads what is missing", async () => {
  act(() => BrokerStore.setState({ connections: [EXCHANGE], activeBroker: EXCHANGE }));
  act(() => figures.send({ connection_id: "mt-1", balance: 120, equity: 120 } as BridgeAccountEvent));
  positions = () => Array.from({ length: 25 }, (_, at) => position(`C${at}USDT`, "long"));
  await ask("Wie stehe ich?");
  expect(lastContext().positions).toHaveLength(20);
  expect(screen.getByRole("log").textContent).toContain("Coach ohne 5 weitere Positionen:Gut.");
  positions = () => {
    throw 502;
  };
  await ask("Und jetzt?");
  expect([lastContext().account, lastContext().positions]).toEqual([undefined, undefined]);
  expect(screen.getByRole("log").textContent).toContain("Coach ohne Bitget:Gut.");
});

test("a question about gold is sent with the balance and the candles of the account that trades gold", async () => {
  const symbolNameSet = new Set(["XAUUSD"]);
  act(() => BrokerStore.setState({ connections: [EXCHANGE, ACCOUNT], activeBroker: ACCOUNT, symbolNameSet }));
  act(() => figures.send({ connection_id: "mt-1", balance: 50_000, equity: 50_000 } as BridgeAccountEvent));
  const gold = { connectionId: "mt-1", broker: "Nordwind", platform: "mt5", state: "connected", complete: true };
  BrokerSymbolListsStore.setState({ lists: [{ ...gold, symbols: [placeholderSymbol("GOLD.m")] }] });
  AccountClockStore.setState({ ahead: { "mt-1": 7200 } });
  await ask("Wie viel darf ich wagen?");
  expect(lastContext()).toMatchObject({ account: { balance: 50_000 }, positions: [{}, {}, {}] });
  expect(lastContext()).toMatchObject({
    charts: [{ timeframe: "H1", candles: { 0: [FIRST_BAR - 7200, 5, 5, 5, 5, 0] } }],
  });
});

test("the health check sends the program's log, and a scan repeats the last question", async () => {
  reply = () => ({ text: "Was genau?\nOPTIONEN: scan_chart | Gold" });
  fireEvent.click(button("Fehler-Check"));
  await answered();
  expect(lastContext().diagnostics).toEqual({ logTail: ["60 lines"] });
  button("Gold");
  // There is no earlier question that a scan could repeat.
  expect(screen.queryByRole("button", { name: "Nur dieser Chart" })).toBeNull();
  await ask("Was kaufen?");
  fireEvent.click(button("Nur dieser Chart"));
  await answered();
  // No source has candles of the chart's symbol.
  expect(screen.getByRole("log").textContent).toContain("Keine Symbol-Daten gefunden");
  expect(questions).toHaveLength(2);
});

test("a review grades the closed trades, and reports an error if they can't be loaded", async () => {
  act(() => BrokerStore.setState({ connections: [ACCOUNT], activeBroker: ACCOUNT }));
  const review = async (name: string) => {
    fireEvent.click(button(name));
    await vi.waitFor(() => expect(button("Tiefenanalyse").disabled).toBe(false));
  };
  await review("Trades analysieren");
  expect(screen.getByRole("alert").textContent).toContain("Keine abgeschlossenen Trades");
  deals = () => ({ ok: false, error: "gone" });
  await review("Trades analysieren");
  expect(screen.getByRole("alert").textContent).toContain("konnte nicht geladen werden");
  const deal = { symbol: "XAUUSD", type: 1, entry: 1, volume: 1, price: 5, time: 9 };
  const moved = [
    { ...deal, profit: -10, commission: -2, swap: -0.5 },
    { ...deal, type: 0, entry: 0, time: 1 },
    { ...deal, type: 2, profit: 500 },
  ];
  deals = () => ({ ok: true, result: { deals: moved } });
  const card = '```json\n{"grade":4,"summary":"Zu gross.","tips":["Kleiner."]}\n```';
  reply = () => ({ text: card });
  await review("Trades analysieren");
  expect(lastContext().deals).toMatchObject([
    { entry: "in", side: "buy" },
    { entry: "out", profit: -12.5 },
  ]);
  for (const text of ["4", "Zu gross.", "Kleiner.", "−12.50 USD", "Win-Rate 0%"]) screen.getByText(text);
  await review("Tiefenanalyse");
  expect(screen.getByText(/"summary"/).textContent).toBe(card);
});

test("a review shows the result of all trades, although the coach gets only the newest ones", async () => {
  act(() => BrokerStore.setState({ connections: [ACCOUNT], activeBroker: ACCOUNT }));
  const trades = Array.from({ length: 300 }, (_, at) => [
    { symbol: "XAUUSD", type: 0, entry: 0, volume: 1, price: 5, time: 2 * at },
    { symbol: "XAUUSD", type: 1, entry: 1, volume: 1, price: 5, time: 2 * at + 1, profit: at < 270 ? -30 : 20 },
  ]);
  deals = () => ({ ok: true, result: { deals: trades.flat(), truncated: true } });
  fireEvent.click(button("Tiefenanalyse"));
  await answered();
  expect(lastContext().deals).toHaveLength(60);
  for (const text of ["300 Trades", "−7'500.00 USD", "Win-Rate 10%", "beurteilt: die letzten 30", /^ohne alles vor /])
    screen.getByText(text);
});

test("a review uses the balance and the name of its own account, even if the user switches to another account meanwhile", async () => {
  const other = { ...ACCOUNT, id: "mt-2", label: "Klein", broker: "Bergstein" };
  act(() => BrokerStore.setState({ connections: [EXCHANGE, ACCOUNT, other], activeBroker: ACCOUNT }));
  act(() => figures.send({ connection_id: "mt-1", balance: 50_000, equity: 50_000 } as BridgeAccountEvent));
  act(() => figures.send({ connection_id: "mt-2", balance: 200, equity: 200 } as BridgeAccountEvent));
  const read = later<unknown>();
  deals = () => read.promise;
  fireEvent.click(button("Trades analysieren"));
  act(() => BrokerStore.setState({ activeBroker: other }));
  read.settle({ ok: true, result: { deals: [{ symbol: "XAUUSD", type: 1, entry: 1, volume: 1, price: 5, time: 9 }] } });
  await answered();
  expect(lastContext()).toMatchObject({ broker: "Demo", account: { balance: 50_000 } });
  expect(lastContext().positions).toBeUndefined();
  screen.getByRole("heading", { name: "Nordwind · Demo" });
});

import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult } from "../../../../src/page-api/types";
import { BrokerStore } from "../../../state/accounts/broker-store";
import { clearCryptoCatalogue, setCryptoCatalogue } from "../../../state/accounts/symbols/crypto-catalogue";
import { AuthStore } from "../../../state/server/auth-store";
import { installHost } from "../../../state/test-host";
import type { Connection } from "../../../state/types";
import { SymbolGroupStore } from "../../../state/workspace/symbol-groups-store";
import { t } from "../../../texts";
import { toast } from "../../../ui";
import { CommandsStore, closeQuestion, leaveOpen } from "../../commands/running-commands";
import { TradePanel } from "../../TradePanel";
import { RunsStore } from "../maker/maker-runs";
import { MakerEntryStore } from "../maker-store";
import { OrderSizeUnitStore } from "../size-units";
import { CryptoFormsStore, changeCryptoForm } from "./crypto-form";

const BITGET: Connection = {
  id: "crypto-bitget",
  platform: "crypto",
  label: "Bitget",
  broker: "Bitget",
  state: "connected",
  enabled: true,
  local: true,
};
const RULE = {
  pricePrecision: 1,
  quantityPrecision: 4,
  minTradeAmount: 0.0001,
  minTradeUsdt: 5,
  maxLeverage: 100,
  baseCoin: "BTC",
  online: true,
};
const LONG = {
  symbol: "BTCUSDT",
  holdSide: "long",
  size: 0.0125,
  available: 0.0125,
  openPriceAvg: 49_000,
  markPrice: 50_000,
  leverage: 10,
  marginMode: "isolated",
  cTime: "7",
};

let metaFault: ApiFetchResult | null;
let leverage: number;
let marginMode: string | undefined;
let positions: object[] | "unknown";
/** The coins in the account, in addition to USDT. */
let coins: object[];
let price: number;
let sent: { path: string; body: Record<string, unknown> }[];
/** The received orders by key. An order that arrives twice with the same key is one order. */
const orders = new Map<string, Record<string, unknown>>();
let answer: (path: string) => ApiFetchResult | Promise<ApiFetchResult>;

const ok = (data: object): ApiFetchResult => ({ status: 200, ok: true, data });

function serve({ url, method, headers, body }: ApiFetchRequest): ApiFetchResult | Promise<ApiFetchResult> {
  const { pathname, searchParams } = new URL(url);
  const path = pathname.replace("/api/crypto/trade/", "");
  if (method === "POST") {
    const fields = body as Record<string, unknown>;
    sent.push({ path, body: fields });
    orders.set(headers?.["X-Idempotency-Key"] ?? "", fields);
    return answer(path);
  }
  if (path === "meta") {
    if (metaFault) return metaFault;
    const isFutures = searchParams.get("market") === "futures";
    // In this test, sizes on the spot market have fewer decimals.
    const rule = isFutures ? RULE : { ...RULE, quantityPrecision: 2 };
    const futures = isFutures ? { marginMode, leverage: { long: leverage, short: leverage, cross: leverage } } : null;
    const [market, symbol] = [searchParams.get("market"), searchParams.get("symbol")];
    return ok({ market, symbol, exchange: searchParams.get("exchange"), rule, futures });
  }
  // Spot orders can't be looked up by their client order id, as at many exchanges.
  if (path === "order-info" && searchParams.get("clientOid")?.startsWith("trade-futures"))
    return ok({ found: true, orderId: "1", status: "filled", gefuellteMenge: 0.0062 });
  if (path === "/api/crypto/tpsl-schalter") return ok({ aktiv: false });
  if (path === "positions") {
    if (positions === "unknown") return { status: 500, ok: false };
    const spot = { assets: [{ coin: "USDT", available: 1234.567, valueUsdt: 1234.567 }, ...coins] };
    return ok({ ok: true, futures: { positions }, spot });
  }
  return { status: 404, ok: false };
}

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  orders.clear();
  [metaFault, leverage, positions, coins, price, sent] = [null, 10, [], [], 50_000, []];
  marginMode = "isolated";
  answer = () => ok({ orderId: "1", clientOid: "trade-futures-1", replay: false });
  installHost({ api: { fetch: async (request) => structuredClone(await serve(request)) } });
  vi.stubGlobal("fetch", async () =>
    Response.json({
      code: "00000",
      data: [{ symbol: "BTCUSDT", bidPr: `${price - 1}`, askPr: `${price + 1}`, ts: `${Date.now()}` }],
    }),
  );
  vi.stubGlobal(
    "WebSocket",
    class {
      close() {}
    },
  );
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "bitget");
  AuthStore.setState({ authenticated: true, userId: crypto.randomUUID() });
  const store = BrokerStore.getState();
  store.setConnections([BITGET]);
  store.setActiveBrokerAuto(BITGET, "chart");
  SymbolGroupStore.getState().setGroupSymbol("blue", "BTCUSD");
});
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  clearCryptoCatalogue();
  AuthStore.setState({ authenticated: false, userId: null });
  CryptoFormsStore.setState({ byPanel: new Map() });
  MakerEntryStore.getState().zurueck();
  RunsStore.setState({ runs: {} });
  CommandsStore.setState(CommandsStore.getInitialState());
  OrderSizeUnitStore.setState({ units: {} });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const settle = (ms = 50) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = async (role: "button" | "radio", name: string | RegExp) => {
  fireEvent.click(screen.getByRole(role, { name }));
  await settle();
};
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByRole("textbox", { name: label }), { target: { value } });
const told = () => toast.list().map(({ text }) => text);
const SEND = /^Order senden/;

async function open(market: "spot" | "futures") {
  localStorage.setItem("cryptoTrade.markt:trade", market);
  const view = render(<TradePanel panelId="trade" />);
  await settle(100);
  return view;
}
async function accept() {
  const dialog = within(screen.getByRole("alertdialog"));
  fireEvent.click(dialog.getAllByRole("checkbox")[0] as HTMLElement);
  fireEvent.click(dialog.getByRole("button", { name: /^Verstanden/ }));
  await settle();
}

test("a total names the coins whose value isn't known", async () => {
  coins = [{ coin: "NEW", available: 5 }];
  const { container } = await open("spot");
  expect(container.textContent).toContain("Spot gesamt:1'234.57 USDT ohne NEW");
});

test("a spot purchase spends the amount that the button shows", async () => {
  await open("spot");
  await press("button", "Guthaben 1'234.56 USDT");
  expect(screen.getByRole("button", { name: SEND }).textContent).toContain("1234.56 USDT");
  await press("button", SEND);
  const body = { market: "spot", symbol: "BTCUSDT", side: "buy", orderType: "market", quoteSize: "1234.56" };
  expect(sent).toEqual([{ path: "order", body: { ...body, exchange: "bitget" } }]);
});

test.each<[string, Partial<ApiFetchResult>, string]>([
  ["no answer", { status: 0, error: "timeout" }, "rulesUnread"],
  ["a gateway's page", { status: 503, text: "<html></html>" }, "rulesUnread"],
  [
    "a server without protection against duplicates",
    { status: 503, data: { error: "idempotency_unavailable" } },
    "rulesUnread",
  ],
  ["an error of the exchange", { status: 400, data: { error: "exchange_error" } }, "rulesUnread"],
  ["an account that isn't connected", { status: 409, data: { error: "not_connected" } }, "rulesUnread"],
  ["an expired session", { status: 401, data: { error: "unauthorized" } }, "auth"],
  ["a pair that isn't listed", { status: 400, data: { error: "unknown_symbol" } }, "symbolNotTradeable"],
])(
  "if a pair's rules can't be loaded, the message doesn't say that an order was rejected: %s",
  async (_, fault, key) => {
    metaFault = { status: 0, ok: false, ...fault };
    await open("spot");
    expect(screen.getByRole("alert").textContent).toBe(t(`cryptoTrade.err.${key}`, { symbol: "BTCUSDT" }));
    metaFault = null;
    await settle(12_000);
    expect(screen.getByRole("button", { name: SEND })).toBeTruthy();
  },
);

test("a futures order is sent after the risks were confirmed, and only once even if the button is pressed again", async () => {
  await open("futures");
  type("Einsatz / Marge (USDT)", "100");
  await press("button", SEND);
  expect(sent).toEqual([]);
  let release = () => {};
  answer = () =>
    new Promise((resolve) => {
      release = () => resolve(ok({ orderId: "1" }));
    });
  await accept();
  fireEvent.click(screen.getByRole("button", { name: SEND }));
  await settle();
  expect(sent.map(({ body }) => body.size)).toEqual(["0.02"]);
  release();
  await settle();
  expect(told()).toEqual(["Long 0.02 BTCUSDT · Bitget: Order platziert."]);
});

test.each([
  ["before the press", false],
  ["while the user reads about the risks", true],
])("no order is sent at an old price if the computer slept %s", async (_, isAsked) => {
  await open(isAsked ? "futures" : "spot");
  type(isAsked ? "Einsatz / Marge (USDT)" : "Betrag (USDT)", "100");
  if (isAsked) await press("button", SEND);
  // The timers slept, too, so nothing in the page has noticed the sleep yet.
  vi.setSystemTime(Date.now() + 3_600_000);
  if (isAsked) await accept();
  else await press("button", SEND);
  expect([sent, told()]).toEqual([[], [t("trade.priceWaiting")]]);
  await press("button", SEND);
  expect(sent).toHaveLength(1);
});

test.each([
  ["a market purchase in USD isn't sent", "usd", "Market", {}, false],
  ["a market purchase in coins isn't sent", "coin", "Market", {}, false],
  ["a limit order in coins is sent", "coin", "Limit", {}, true],
  ["a limit order in USD is sent", "usd", "Limit", {}, true],
  ["a market sale of coins is sent", "coin", "Market", { spotSide: "sell" }, true],
] as const)("if the price falls by 1 % while a question is open, %s", async (_, unit, type_, form, isSent) => {
  OrderSizeUnitStore.setState({ units: { "crypto-bitget": unit } });
  changeCryptoForm("trade", form);
  await open("spot");
  await press("radio", type_);
  type(unit === "usd" ? "Betrag (USDT)" : "Menge (BTC)", unit === "usd" ? "1000" : "0.01");
  if (type_ === "Limit") type("Limit-Preis", "45000");
  // The outcome of an earlier order isn't known.
  leaveOpen("earlier", [{ account: BITGET.id, symbol: "BTCUSDT" }], "?");
  await press("button", SEND);
  price *= 0.99;
  await settle(4000);
  const question = toast.list().find(({ action }) => action);
  question?.action?.onClick();
  await settle();
  closeQuestion("earlier");
  expect([sent.length, told().includes(t("trade.ticketChanged"))]).toEqual(isSent ? [1, false] : [0, true]);
});

test("no market order is sent while no price is known, even if the amount is in coins", async () => {
  OrderSizeUnitStore.setState({ units: { "crypto-bitget": "coin" } });
  await open("futures");
  type("Menge (BTC)", "0.01");
  await press("button", SEND);
  vi.stubGlobal("fetch", async () => new Response(null, { status: 502 }));
  // The price disappears while the user reads about the risks.
  await settle(4000);
  await accept();
  expect([sent, told()]).toEqual([[], [t("trade.priceWaiting")]]);
  expect(screen.getByRole<HTMLButtonElement>("button", { name: SEND }).disabled).toBe(true);
  await press("radio", "Limit");
  type("Limit-Preis", "50000");
  await press("button", SEND);
  expect(sent.map(({ body }) => body.size)).toEqual(["0.01"]);
});

test("without a limit price, the button asks for one instead of showing the market price", async () => {
  changeCryptoForm("trade", { orderType: "limit" });
  await open("spot");
  type(t("cryptoTrade.amountUsdt"), "1000");
  const button = screen.getByRole<HTMLButtonElement>("button", { name: /^Order senden/ });
  expect([button.disabled, button.textContent]).toEqual([true, `Order senden—${t("cryptoTrade.limitMissing")}`]);
  type("Limit-Preis", "45000");
  expect([button.disabled, button.textContent]).toEqual([false, "Order senden45000.0Kaufen 0.02 BTC"]);
});

test.each([
  ["50000", "0.99"],
  ["25000", "0.5"],
  ["60000", "1.2"],
])(
  "a sale of coins for %s dollars is for %s coins if the account has 0.995 coins at 50,000 dollars",
  async (amount, size) => {
    coins = [{ coin: "BTC", available: 0.995, valueUsdt: 49_750 }];
    changeCryptoForm("trade", { spotSide: "sell" });
    await open("spot");
    type(t("cryptoTrade.amountUsdt"), amount);
    const button = screen.getByRole("button", { name: /^Order senden/ });
    expect(button.textContent).toContain(`${size} BTC`);
    fireEvent.click(button);
    await settle();
    expect(sent.map(({ body }) => body.size)).toEqual([size]);
  },
);

test.each([
  ["buy", "1'234.56 USDT"],
  ["sell", "0.5 BTC"],
] as const)("to %s coins, the panel shows what is available for that: %s", async (spotSide, available) => {
  coins = [{ coin: "BTC", available: 0.5, valueUsdt: 25_000 }];
  changeCryptoForm("trade", { spotSide });
  await open("spot");
  expect(screen.getByText(t("cryptoTrade.spotAvailable")).parentElement?.textContent).toContain(available);
});

test.each([
  ["a sale of coins below the market price", "spot", { spotSide: "sell" }, "48500", true],
  ["a sale of coins above the market price", "spot", { spotSide: "sell" }, "51500", false],
  ["a purchase of coins below the market price", "spot", {}, "48500", false],
  ["a long above the market price", "futures", {}, "51500", true],
  ["a short above the market price", "futures", { side: "short" }, "51500", false],
] as const)(
  "the panel warns before a limit order that is filled at once: %s",
  async (_, market, form, limit, warns) => {
    changeCryptoForm("trade", { ...form, orderType: "limit" });
    await open(market);
    const isShown = (text: RegExp) => screen.queryByText(text) !== null;
    const amount = t(market === "spot" ? "cryptoTrade.amountUsdt" : "cryptoTrade.amountMarginUsdt");
    type("Limit-Preis", limit);
    // Who has typed too little needs to read the smallest order first.
    type(amount, "0.1");
    expect([isShown(/sofort zum Marktpreis/), isShown(/Mindestgrösse/)]).toEqual([false, true]);
    type(amount, "1000");
    expect(isShown(/sofort zum Marktpreis/)).toBe(warns);
  },
);

test("a typed limit price and a typed number of coins aren't used for another pair", async () => {
  setCryptoCatalogue(["BTCUSDT", "ETHUSDT"], ["BTCUSDT", "ETHUSDT"], "bitget");
  const change = async (symbol: string) => {
    act(() => SymbolGroupStore.getState().setGroupSymbol("blue", symbol));
    await settle(200);
  };
  const value = (label: string) => (screen.getByRole("textbox", { name: label }) as HTMLInputElement).value;
  await open("futures");
  await change("ETHUSD");
  await press("radio", "Limit");
  type("Einsatz / Marge (USDT)", "100");
  type("Limit-Preis", "3000");
  await change("BTCUSD");
  expect([value("Einsatz / Marge (USDT)"), value("Limit-Preis")]).toEqual(["100", ""]);
  await press("radio", "BTC");
  type("Menge (BTC)", "10");
  await change("ETHUSD");
  expect(value("Menge (BTC)")).toBe("");
});

test("if the unit is changed elsewhere, a typed amount in USD isn't used as coins, and isn't lost", async () => {
  const changeElsewhere = (unit: "usd" | "coin") => act(() => OrderSizeUnitStore.getState().setUnit(BITGET.id, unit));
  const value = (label: string) => screen.getByRole<HTMLInputElement>("textbox", { name: label }).value;
  await open("futures");
  type("Einsatz / Marge (USDT)", "50");
  changeElsewhere("coin");
  await press("button", SEND);
  expect(sent).toEqual([]);
  expect(value("Menge (BTC)")).toBe("");
  type("Menge (BTC)", "0.01");
  changeElsewhere("usd");
  expect(value("Einsatz / Marge (USDT)")).toBe("50");
  changeElsewhere("coin");
  expect(value("Menge (BTC)")).toBe("0.01");
});

test.each([
  ["a market order", false],
  ["a maker run", true],
])(
  "%s isn't sent if the leverage has changed since the size was shown, and the new size is shown",
  async (_, aktiv) => {
    MakerEntryStore.getState().setze({ aktiv });
    await open("futures");
    type("Einsatz / Marge (USDT)", "100");
    leverage = 50;
    await press("button", SEND);
    await accept();
    expect([sent, told()]).toEqual([[], [t("cryptoTrade.err.leverageChanged")]]);
    expect(screen.getByRole("button", { name: SEND }).textContent).toContain("0.1 BTC");
  },
);

test.each([
  ["usd", "Einsatz / Marge (USDT)", "100", 0],
  ["coin", "Menge (BTC)", "0.01", 7000],
] as const)(
  "an order in %s isn't sent if the margin mode has changed since it was shown",
  async (unit, field, amount, ms) => {
    OrderSizeUnitStore.getState().setUnit(BITGET.id, unit);
    await open("futures");
    type(field, amount);
    await press("button", SEND);
    marginMode = "crossed";
    await settle(ms);
    await accept();
    expect([sent, told()]).toEqual([[], [t("trade.ticketChanged")]]);
  },
);

test("the order button shows the leverage that the order will have, not one that was chosen but isn't set yet", async () => {
  await open("futures");
  type("Einsatz / Marge (USDT)", "100");
  act(() => changeCryptoForm("trade", { leverage: 5 }));
  expect(screen.getByRole("button", { name: SEND }).textContent).toBe("Order senden50000.0Long 0.02 BTC · 10×");
});

test("if the exchange doesn't name the margin mode, the mode is changed only by the user", async () => {
  marginMode = undefined;
  answer = () => ok({ leverage: { long: 10 } });
  await open("futures");
  await press("button", "Hebel setzen");
  expect([sent, told()]).toEqual([[], [t("cryptoTrade.err.leverageUnknown")]]);
  await press("radio", "Cross");
  await accept();
  expect(sent).toMatchObject([{ path: "leverage", body: { marginMode: "crossed", preserve_leverage: true } }]);
  expect(told()).toEqual([t("cryptoTrade.marginModeSet", { mode: "Cross" })]);
});

test("half a position is closed after one question, with the decimals of the futures market and no warning about leverage", async () => {
  positions = [LONG];
  await open("futures");
  await press("radio", "Schliessen");
  await press("button", "50 %");
  screen.getByText(/^Wirklich 0.0062 BTC der Long-Position BTCUSDT schliessen\?/);
  await press("button", "Ja, schliessen");
  expect(sent.map(({ body }) => body)).toMatchObject([
    { side: "long", action: "close", orderType: "market", size: "0.0062", leverage_acknowledged: true },
  ]);
  expect(told()).toEqual(["BTCUSDT Long: 0.0062 geschlossen"]);
  // The exchange still lists the old size.
  await settle(2500);
  await press("button", t("cryptoTrade.closeBtn"));
  await press("button", "Ja, schliessen");
  expect(sent[1]?.body).toMatchObject({ size: "0.0063" });
});

test.each([
  ["0,005 BTC", "ist keine Zahl"],
  ["50%", "ist keine Zahl"],
  ["1", "Höchstens 0.0125."],
  ["0.00001", "unter dem Minimum"],
])("if %j is typed as the part to close, nothing is closed", async (text, why) => {
  positions = [LONG];
  await open("futures");
  await press("radio", "Schliessen");
  type(t("cryptoTrade.closeAmountTitle", { coin: "BTC", offen: 0.0125 }), text);
  await press("button", t("cryptoTrade.closeBtn"));
  screen.getByText(new RegExp(why));
  expect(screen.queryByRole("button", { name: t("cryptoTrade.closeConfirm") })).toBeNull();
  type(t("cryptoTrade.closeAmountTitle", { coin: "BTC", offen: 0.0125 }), "");
  await press("button", t("cryptoTrade.closeBtn"));
  await press("button", t("cryptoTrade.closeConfirm"));
  expect(sent).toMatchObject([{ body: { size: "0.0125" } }]);
});

test("the whole position is closed, even if the exchange reports its size with a rounding error", async () => {
  positions = [{ ...LONG, size: 0.0119, available: 0.011899999999999999 }];
  await open("futures");
  await press("radio", "Schliessen");
  await press("button", t("cryptoTrade.closeBtn"));
  await press("button", "Ja, schliessen");
  expect(sent.map(({ body }) => body.size)).toEqual(["0.0119"]);
});

test.each([
  ["none", [], /^Keine offene Position in BTCUSDT/],
  ["not known", "unknown" as const, /Positionen derzeit nicht verfügbar/],
])("the panel says whether positions don't exist or aren't known: %s", async (_, those, text) => {
  positions = those;
  await open("futures");
  await press("radio", "Schliessen");
  screen.getByText(text);
});

test("a part that was typed for a position at one exchange isn't shown for the other exchange's position", async () => {
  positions = [LONG];
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "kraken");
  BrokerStore.getState().setConnections([
    BITGET,
    { ...BITGET, id: "crypto-kraken", label: "Kraken", broker: "Kraken" },
  ]);
  BrokerStore.getState().setBinding("BTCUSD", { connectionId: BITGET.id, broker: "Bitget", platform: "crypto" });
  await open("futures");
  await press("radio", "Schliessen");
  const part = t("cryptoTrade.closeAmountTitle", { coin: "BTC", offen: 0.0125 });
  const value = () => screen.getByRole<HTMLInputElement>("textbox", { name: part }).value;
  const goTo = async (exchange: string) => {
    fireEvent.change(screen.getByLabelText(t("cryptoTrade.exchangeLabel")), { target: { value: exchange } });
    await settle(200);
  };
  type(part, "0.005");
  await goTo("1");
  expect(value()).toBe("");
  await goTo("0");
  expect(value()).toBe("0.005");
});

test("a typed part is closed once, and the close button then closes all the rest, also of a later position", async () => {
  positions = [LONG];
  await open("futures");
  await press("radio", "Schliessen");
  const field = () => screen.getByRole<HTMLInputElement>("textbox", { name: /Menge/ });
  fireEvent.change(field(), { target: { value: "0.005" } });
  const accepts = answer;
  answer = () => ({ status: 400, ok: false, data: { error: "exchange_error" } });
  await press("button", t("cryptoTrade.closePart"));
  await press("button", t("cryptoTrade.closeConfirm"));
  // A refused part stays typed, or the next press would close everything.
  expect(field().value).toBe("0.005");
  answer = accepts;
  await press("button", t("cryptoTrade.closePart"));
  await press("button", t("cryptoTrade.closeConfirm"));
  await press("button", t("cryptoTrade.closeBtn"));
  await press("button", t("cryptoTrade.closeConfirm"));
  expect(sent.map(({ body }) => body.size)).toEqual(["0.005", "0.005", "0.0075"]);

  fireEvent.change(field(), { target: { value: "0.005" } });
  positions = [{ ...LONG, cTime: "8" }];
  await settle(20_000);
  expect(field().value).toBe("");
});

test("a maker run gets a size with the exchange's decimals, and a second run for the same side is rejected", async () => {
  MakerEntryStore.getState().setze({ aktiv: true });
  await open("futures");
  await press("radio", "BTC");
  type("Menge (BTC)", "0.01239");
  answer = () => ok({ id: "run" });
  await press("button", SEND);
  await accept();
  expect(sent).toMatchObject([{ path: "maker-nachzieher", body: { aktion: "start", menge: "0.0123" } }]);
  screen.getByText(/läuft · Order bei —/);
  await press("button", SEND);
  // The message that the first run has started stays, too.
  expect([sent.length, told()]).toEqual([1, [expect.stringContaining("gestartet"), t("maker.laeuftSchon")]]);
  await press("radio", /^Short/);
  await press("button", SEND);
  expect(sent.map(({ body }) => body.seite)).toEqual(["long", "short"]);
});

test("a maker run at one exchange isn't shown for another exchange, and doesn't prevent orders there", async () => {
  MakerEntryStore.getState().setze({ aktiv: true });
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "kraken");
  BrokerStore.getState().setConnections([
    BITGET,
    { ...BITGET, id: "crypto-kraken", label: "Kraken", broker: "Kraken" },
  ]);
  BrokerStore.getState().setBinding("BTCUSD", { connectionId: BITGET.id, broker: "Bitget", platform: "crypto" });
  await open("futures");
  await press("radio", "BTC");
  type("Menge (BTC)", "0.01");
  answer = () => ok({ id: "run" });
  await press("button", SEND);
  await accept();
  screen.getByText(/läuft · Order bei —/);
  fireEvent.change(screen.getByLabelText(t("cryptoTrade.exchangeLabel")), { target: { value: "1" } });
  await settle();
  expect(screen.queryByText(/läuft · Order bei —/)).toBeNull();
  await press("radio", "BTC");
  type("Menge (BTC)", "0.01");
  await press("button", SEND);
  await accept();
  expect(sent.map(({ body }) => body.exchange)).toEqual(["bitget", "kraken"]);
});

test.each([
  ["connected", false],
  ["connecting", true],
])("an exchange that is %s can't be chosen: %s", async (state, isKept) => {
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "kraken");
  const kraken = { ...BITGET, id: "crypto-kraken", label: "Kraken", broker: "Kraken", state };
  BrokerStore.getState().setConnections([BITGET, kraken]);
  BrokerStore.getState().setBinding("BTCUSD", { connectionId: BITGET.id, broker: "Bitget", platform: "crypto" });
  await open("spot");
  expect(screen.getByRole<HTMLOptionElement>("option", { name: "Kraken" }).disabled).toBe(isKept);
});

test("an untested exchange must be confirmed first, and a rejected change of the leverage shows the reason", async () => {
  BrokerStore.getState().setConnections([{ ...BITGET, tier: "community" }]);
  await open("futures");
  answer = () => ({ status: 400, ok: false, data: { error: "exchange_error" } });
  await press("button", "Hebel setzen");
  await accept();
  await accept();
  const body = { leverage: 10, marginMode: "isolated", unverified_acknowledged: true, leverage_acknowledged: true };
  expect(sent).toMatchObject([{ path: "leverage", body }]);
  expect(told()).toEqual([expect.stringContaining(t("cryptoTrade.err.leverageRejected"))]);
});

test("while an order may still run, the user is asked before the next one, and only the order in the question can be sent", async () => {
  await open("spot");
  const sizes = () => [...orders.values()].map(({ quoteSize }) => quoteSize);
  const sendAnyway = async () => {
    toast
      .list()
      .find(({ action }) => action)
      ?.action?.onClick();
    await settle();
  };
  type("Betrag (USDT)", "100");
  answer = () => ({ status: 0, ok: false, error: "timeout" });
  await press("button", SEND);
  await settle(5000);
  await press("button", SEND);
  type("Betrag (USDT)", "900");
  await sendAnyway();
  expect([sizes(), told().includes(t("trade.ticketChanged"))]).toEqual([["100"], true]);
  await press("button", SEND);
  await sendAnyway();
  expect(sizes()).toEqual(["100", "900"]);
});

test("a confirmed sale sells the number of coins in the question, even if the price has changed", async () => {
  await open("spot");
  await press("radio", t("trade.sell"));
  await press("radio", "BTC");
  type("Menge (BTC)", "0.5");
  answer = () => ({ status: 0, ok: false, error: "timeout" });
  await press("button", SEND);
  await settle(5000);
  await press("button", SEND);
  price = 45_000;
  await settle(4000);
  act(() =>
    toast
      .list()
      .find(({ action }) => action)
      ?.action?.onClick(),
  );
  await settle();
  expect([...orders.values()].map(({ size }) => size)).toEqual(["0.5", "0.5"]);
});

test("the switch for growing stops shows the server's setting, even after a failed change", async () => {
  await open("futures");
  answer = () => ({ status: 502, ok: false });
  await press("button", "Voll-Angleich AUS");
  screen.getByText(t("cryptoTrade.tpslSyncFehler"));
  answer = () => ok({ aktiv: true });
  await press("button", "Voll-Angleich AUS");
  screen.getByRole("button", { name: "Voll-Angleich AN" });
  expect(screen.queryByText(t("cryptoTrade.tpslSyncFehler"))).toBeNull();
  expect(sent.at(-1)).toEqual({ path: "/api/crypto/tpsl-schalter", body: { symbol: "BTCUSDT", aktiv: true } });
});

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
let positions: object[] | "unknown";
/** Beside the dollars. */
let coins: object[];
let price: number;
let sent: { path: string; body: Record<string, unknown> }[];
/** By their keys: the same one again is the same order. */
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
    // The spot market cuts sizes more coarsely here.
    const rule = isFutures ? RULE : { ...RULE, quantityPrecision: 2 };
    const futures = isFutures ? { marginMode: "isolated", leverage: { long: leverage, short: leverage } } : null;
    const [market, symbol] = [searchParams.get("market"), searchParams.get("symbol")];
    return ok({ market, symbol, exchange: searchParams.get("exchange"), rule, futures });
  }
  // As of many exchanges, spot orders aren't found by our name.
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
  answer = () => ok({ orderId: "1", clientOid: "c", replay: false });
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

test("a total names the coins whose worth nobody tells", async () => {
  coins = [{ coin: "NEW", available: 5 }];
  const { container } = await open("spot");
  expect(container.textContent).toContain("Spot gesamt:1'234.57 USDT ohne NEW");
});

test("a spot purchase spends what its button says", async () => {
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
  ["a server without its lock", { status: 503, data: { error: "idempotency_unavailable" } }, "rulesUnread"],
  ["an exchange that fails", { status: 400, data: { error: "exchange_error" } }, "rulesUnread"],
  ["a link that is being renewed", { status: 409, data: { error: "not_connected" } }, "rulesUnread"],
  ["a session that ran out", { status: 401, data: { error: "unauthorized" } }, "auth"],
  ["a pair that isn't listed", { status: 400, data: { error: "unknown_symbol" } }, "symbolNotTradeable"],
])("while a pair's rules can't be read nobody is told that an order was refused: %s", async (_, fault, key) => {
  metaFault = { status: 0, ok: false, ...fault };
  await open("spot");
  expect(screen.getByRole("alert").textContent).toBe(t(`cryptoTrade.err.${key}`, { symbol: "BTCUSDT" }));
  metaFault = null;
  await settle(12_000);
  expect(screen.getByRole("button", { name: SEND })).toBeTruthy();
});

test("a futures order waits for the risks to be read, and is one order however often it is pressed", async () => {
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
  ["while the risks are read", true],
])("the price from before a sleep orders nothing, be it %s", async (_, isAsked) => {
  await open(isAsked ? "futures" : "spot");
  type(isAsked ? "Einsatz / Marge (USDT)" : "Betrag (USDT)", "100");
  if (isAsked) await press("button", SEND);
  // The timers slept, too: nothing has noticed yet.
  vi.setSystemTime(Date.now() + 3_600_000);
  if (isAsked) await accept();
  else await press("button", SEND);
  expect([sent, told()]).toEqual([[], [t("trade.priceWaiting")]]);
  await press("button", SEND);
  expect(sent).toHaveLength(1);
});

test.each([
  ["a purchase at the market, by its size", "usd", "Market", {}, false],
  ["a purchase at the market, by its price", "coin", "Market", {}, false],
  ["an order at a typed price", "coin", "Limit", {}, true],
  ["an order at a typed price, in dollars", "usd", "Limit", {}, true],
  ["a sale of coins", "coin", "Market", { spotSide: "sell" }, true],
] as const)("a market that falls by 1 % while a question is read: %s", async (_, unit, type_, form, isSent) => {
  OrderSizeUnitStore.setState({ units: { "crypto-bitget": unit } });
  changeCryptoForm("trade", form);
  await open("spot");
  await press("radio", type_);
  type(unit === "usd" ? "Betrag (USDT)" : "Menge (BTC)", unit === "usd" ? "1000" : "0.01");
  if (type_ === "Limit") type("Limit-Preis", "45000");
  // Of an earlier order nobody knows what became of it.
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

test("nothing is ordered at the market while no price is shown, whatever the amount is counted in", async () => {
  OrderSizeUnitStore.setState({ units: { "crypto-bitget": "coin" } });
  await open("futures");
  type("Menge (BTC)", "0.01");
  await press("button", SEND);
  vi.stubGlobal("fetch", async () => new Response(null, { status: 502 }));
  // It went while the risks were read.
  await settle(4000);
  await accept();
  expect([sent, told()]).toEqual([[], [t("trade.priceWaiting")]]);
  expect(screen.getByRole<HTMLButtonElement>("button", { name: SEND }).disabled).toBe(true);
  await press("radio", "Limit");
  type("Limit-Preis", "50000");
  await press("button", SEND);
  expect(sent.map(({ body }) => body.size)).toEqual(["0.01"]);
});

test("a limit price that was typed for one pair is none for the next, nor are its coins", async () => {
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

test("an amount of dollars never becomes one of coins because the unit was changed elsewhere, and isn't lost", async () => {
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
  ["sent to the market", false],
  ["followed as a maker", true],
])(
  "a leverage that changed since the size was shown stops an order that is %s, and the new one is shown",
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

test("half a position is asked about and closed at the futures' precision, with no word on the risks of leverage", async () => {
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
});

test.each([
  ["0,005 BTC", "ist keine Zahl"],
  ["50%", "ist keine Zahl"],
  ["1", "Höchstens 0.0125."],
  ["0.00001", "unter dem Minimum"],
])("%j typed as a part closes nothing, and above all not everything", async (text, why) => {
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

test("all of a position is closed, also when the exchange's figure for it is a hair below its steps", async () => {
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
])("positions that are %s are called so", async (_, those, text) => {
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

test("a maker run gets the size that the exchange takes; a second one for the side is refused", async () => {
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
  expect([sent.length, told()]).toEqual([1, [t("maker.laeuftSchon")]]);
  await press("radio", /^Short/);
  await press("button", SEND);
  expect(sent.map(({ body }) => body.seite)).toEqual(["long", "short"]);
});

test("a maker run at one exchange is neither shown nor in the way at the other", async () => {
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
])("an exchange that is %s is kept from being chosen: %s", async (state, isKept) => {
  setCryptoCatalogue(["BTCUSDT"], ["BTCUSDT"], "kraken");
  const kraken = { ...BITGET, id: "crypto-kraken", label: "Kraken", broker: "Kraken", state };
  BrokerStore.getState().setConnections([BITGET, kraken]);
  BrokerStore.getState().setBinding("BTCUSD", { connectionId: BITGET.id, broker: "Bitget", platform: "crypto" });
  await open("spot");
  expect(screen.getByRole<HTMLOptionElement>("option", { name: "Kraken" }).disabled).toBe(isKept);
});

test("an exchange that nobody tested is asked about first, and a refusal of the leverage says why", async () => {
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

test("while an order may still run the next press asks, and sends only what it asked about", async () => {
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

test("a question about a sale sells the coins that it names, whatever the price does meanwhile", async () => {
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

test("the switch for growing stops shows what the server has, also after a change that it didn't take", async () => {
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

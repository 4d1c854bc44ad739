import { act, cleanup, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeAccountEvent } from "../../../src/page-api/types";
import { AccountClockStore } from "../../state/accounts/account-clock";
import { BrokerStore } from "../../state/accounts/broker-store";
import { installHost, pushChannel, serverOf } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { ForeignClock, serverClock } from "../../state/when";
import { t } from "../../texts";
import { AccountPanel } from "./AccountPanel";
import { useRealisedToday } from "./use-realised-today";

let balances: () => unknown;
const buckets = [
  { type: "earn", usdtValue: 900 },
  { type: "futures", usdtValue: 300 },
];
const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
const figure = (name: string) => screen.getByText(name).nextElementSibling?.textContent;
const exchange = { id: "crypto-bitget", platform: "crypto", state: "connected", broker: "Bitget" } as Connection;

beforeEach(() => {
  vi.useFakeTimers();
  balances = () => ({ ok: true, buckets, totalUsdt: 1200, totalComplete: false });
  const positions = [{ symbol: "BTCUSDT", holdSide: "long", size: 1, marginSize: 50, unrealizedPL: -7.5 }];
  const server = serverOf({
    "/api/crypto/trade/positions": () => ({ ok: true, futures: { positions } }),
    "/api/crypto/account/balances": () => balances(),
  });
  installHost({ api: server });
  BrokerStore.getState().setConnections([exchange]);
});
afterEach(() => {
  cleanup();
  BrokerStore.getState().resetBrokerAuswahl();
  Object.assign(serverClock, new ForeignClock());
  vi.useRealTimers();
});

test("after a failed request, the last balance stays, and the panel shows the time of the balance", async () => {
  render(<AccountPanel />);
  await settle();
  expect([figure("Saldo"), figure("Freie Margin"), figure("P&L offen")]).toEqual(["1'200.00", "250.00", "−7.50"]);
  expect([figure("Sparen"), screen.queryByText(/^Stand/)]).toEqual(["900.00", null]);
  balances = () => {
    throw 502;
  };
  await settle(10_000);
  expect(figure("Saldo")).toBe("1'200.00");
  expect(screen.getByText(/^Stand/)).toBeTruthy();
  // The balance also stays if the server loses its connection to the exchange.
  act(() => BrokerStore.getState().setConnections([{ ...exchange, state: "connecting" }]));
  await settle();
  expect(figure("Saldo")).toBe("1'200.00");
});

test("the panel doesn't show 'loading' for ever if an account sends no data", async () => {
  BrokerStore.getState().setConnections([
    { ...exchange, id: "a", platform: "mt5", broker: "Nordwind", state: "error" },
  ]);
  render(<AccountPanel />);
  expect(screen.getByText(t("account.loading"))).toBeTruthy();
  await settle(5000);
  expect(screen.queryByText(t("account.loading"))).toBeNull();
  expect(screen.getByText(/Nordwind/)).toBeTruthy();
});

test("if only one of two accounts has sent data, the panel names the other one", async () => {
  BrokerStore.getState().setConnections([exchange, { ...exchange, id: "a", platform: "mt5", broker: "Nordwind" }]);
  render(<AccountPanel />);
  await settle();
  expect(figure("Saldo")).toBe("1'200.00");
  expect(screen.getByText("ohne Nordwind")).toBeTruthy();
});

test("an account in euros isn't called 'various currencies' because another account has dollars", async () => {
  const figures = pushChannel<BridgeAccountEvent>();
  installHost({ ...window.terminal, bridge: { onAccount: figures.on } });
  BrokerStore.getState().setConnections([exchange, { ...exchange, id: "a", platform: "mt5", broker: "Nordwind" }]);
  render(<AccountPanel />);
  const account = { connection_id: "a", balance: 1000, equity: 1000, profit: 0, currency: "EUR" };
  act(() => figures.send(account as BridgeAccountEvent));
  await settle(100);
  expect(screen.getByRole("option", { name: "Gesamt — versch. Währungen" })).toBeTruthy();
  expect(screen.getByText("EUR")).toBeTruthy();
});

test("the figures of an exchange stay when another exchange is added or removed", async () => {
  const other = { ...exchange, id: "crypto-okx", broker: "OKX" };
  render(<AccountPanel />);
  await settle();
  balances = () => {
    throw 502;
  };
  act(() => BrokerStore.getState().setConnections([exchange, other]));
  await settle();
  fireEvent.change(screen.getByLabelText("Konto wählen"), { target: { value: "1" } });
  expect([figure("Saldo"), figure("Sparen")]).toEqual(["1'200.00", "900.00"]);
  act(() => BrokerStore.getState().setConnections([exchange]));
  await settle(10_000);
  expect([figure("Saldo"), screen.queryByLabelText("Konto wählen")]).toEqual(["1'200.00", null]);
});

test("yesterday's profit doesn't count as today's, even right after the computer slept through the night", async () => {
  vi.setSystemTime(new Date(2026, 2, 4, 20));
  const figures = pushChannel<BridgeAccountEvent>();
  const deal = { ticket: "1", time: Date.now() / 1000 - 3600, symbol: "EURUSD", type: 1, entry: 1, profit: 350 };
  const historyDeals = async () => ({ ok: true, result: { deals: [deal] } }) as const;
  installHost({ bridge: { onAccount: figures.on, historyDeals } });
  BrokerStore.getState().setConnections([]);
  render(<AccountPanel />);
  const push = async (profit: number) => {
    act(() =>
      figures.send({ connection_id: "mt", balance: 1000, equity: 1000 + profit, profit } as BridgeAccountEvent),
    );
    await settle(100);
  };
  await push(5);
  expect(figure(t("account.plToday"))).toBe("+355.00");
  // The computer slept, so no timer ran at midnight.
  vi.setSystemTime(new Date(2026, 2, 5, 8));
  await push(-2);
  expect(figure(t("account.plToday"))).toBe("−2.00");
});

test("yesterday's deals don't count as today's, even if the broker's clock is ahead", async () => {
  vi.setSystemTime(new Date(2026, 2, 5, 0, 30));
  AccountClockStore.setState({ ahead: { mt: 3 * 3600 } });
  const dealt = (minutesAgo: number, profit: number) => {
    const time = Date.now() / 1000 - minutesAgo * 60 + 3 * 3600;
    return { ticket: String(minutesAgo), time, symbol: "EURUSD", type: 1, entry: 1, profit };
  };
  const deals = [dealt(10, 5), dealt(60, -40)];
  const figures = pushChannel<BridgeAccountEvent>();
  installHost({
    bridge: { onAccount: figures.on, historyDeals: async () => ({ ok: true, result: { deals } }) as const },
  });
  BrokerStore.getState().setConnections([]);
  render(<AccountPanel />);
  act(() => figures.send({ connection_id: "mt", balance: 1000, equity: 1000, profit: 0 } as BridgeAccountEvent));
  await settle(100);
  // Before the server's time is known, new deals don't prove that the broker's clock is ahead of the computer's.
  expect(AccountClockStore.getState().ofDeals).toEqual({});
  serverClock.hear(Date.now());
  await settle(60_000);
  expect(figure(t("account.plToday"))).toBe("+5.00");
});

test("today's profit of an account is shown even if other accounts don't answer", async () => {
  const deal = { ticket: "1", time: Date.now() / 1000, symbol: "EURUSD", type: 1, entry: 1, profit: 350 };
  const answer = { ok: true, result: { deals: [deal] } } as const;
  const historyDeals = ({ connection_id }: { connection_id: string }) =>
    connection_id === "A" ? Promise.resolve(answer) : new Promise<never>((_, fail) => setTimeout(fail, 15_000, "late"));
  installHost({ bridge: { historyDeals } });
  const { result } = renderHook(() => useRealisedToday(["silent 1", "silent 2", "silent 3", "silent 4", "A"]));
  await settle(70_000);
  expect([...result.current]).toEqual([["A", 350]]);
});

test.each([
  ["nothing, because all accounts have sent data", {}, "-", { "P&L heute (realisiert + offen)": "+700.00" }],
  ["an account without data", { silent: "Nordwind" }, "ohne Nordwind", { Saldo: "2'000.00" }],
  [
    "an exchange, because its realised profit is unknown",
    { exchange: true },
    "ohne Bitget (weitere Konten)",
    { "P&L offen": "−7.50", "P&L heute (realisiert + offen) ohne Bitget": "+700.00" },
  ],
  ["an incomplete list of deals", { cut: "B" }, "-", { "P&L heute (realisiert + offen) ohne B": "+350.00" }],
])("the total says what it lacks: %s", async (_, { silent, exchange: hasExchange, cut }: Gaps, lacks, figures) => {
  const deal = { ticket: "1", time: Date.now() / 1000, symbol: "EURUSD", type: 1, entry: 1, profit: 350 };
  const push = pushChannel<BridgeAccountEvent>();
  const historyDeals = async ({ connection_id }: { connection_id: string }) =>
    ({ ok: true, result: { deals: [deal], truncated: connection_id === cut } }) as const;
  installHost({ ...window.terminal, bridge: { onAccount: push.on, historyDeals } });
  const account = (id: string) => ({ ...exchange, id, platform: "mt5", broker: id });
  const others = [silent && account(silent), hasExchange && exchange].filter((one) => typeof one === "object");
  BrokerStore.getState().setConnections([account("A"), account("B"), ...others]);
  render(<AccountPanel />);
  for (const id of ["A", "B"])
    act(() => push.send({ connection_id: id, balance: 1000, equity: 1000, profit: 0 } as BridgeAccountEvent));
  await settle(100);
  const rows = [...document.querySelectorAll("dt")].map((dt) => [dt.textContent, dt.nextElementSibling?.textContent]);
  expect(Object.fromEntries(rows)).toMatchObject(figures);
  expect(screen.queryByText(/^ohne (Nord|Bitget \()/)?.textContent ?? "-").toBe(lacks);
});

interface Gaps {
  silent?: string;
  exchange?: boolean;
  cut?: string;
}

import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { createElement } from "react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { PositionsStreamEvent } from "../../../src/page-api/types";
import { BrokerStore } from "../../state/accounts/broker-store";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { installHost, pushChannel, serverOf } from "../../state/test-host";
import type { Connection } from "../../state/types";
import { t } from "../../texts";
import { toast, watchPlace } from "../../ui";
import { exchangeAccounts } from "../crypto/exchange-accounts";
import { formatCryptoSize, formatFee, netRealizedPnl } from "../crypto/figures";
import { makerOutcome, makerRunKey, noteRun } from "../crypto/maker/maker-runs";
import { RunLines } from "../crypto/maker/RunLines";
import { refreshCryptoPositions } from "../crypto/positions/positions-feed";
import { CryptoPositionsSections } from "./CryptoPositionsSections";

const LONG = { symbol: "BTCUSDT", holdSide: "long", size: 0.02, available: 0.015 } as CryptoPosition;

afterEach(cleanup);

test("shows fees as a loss, and no net result if a part of it is unknown", () => {
  const position = { achievedProfits: 10, totalFee: -2, deductedFee: 1.5 };
  expect(netRealizedPnl(position)).toBe(6.5);
  expect(netRealizedPnl({ ...position, totalFee: Number.NaN })).toBeNull();
  expect([1.5, 0, undefined].map(formatFee)).toEqual(["−1.50", "0.00", "—"]);
  expect([1234.5, 0.0000001, undefined].map(formatCryptoSize)).toEqual(["1234.5", "0", "—"]);
});

test("counts hidden exchanges, leaves out unlinked exchanges, and keeps those that can't be reached", () => {
  const exchange = (name: string, more: Partial<Connection> = {}) =>
    ({ id: `crypto-${name}`, platform: "crypto", state: "connected", ...more }) as Connection;
  const all = [exchange("a"), exchange("b"), exchange("c", { state: "connecting" }), exchange("d", { enabled: false })];
  const unheard = exchange("e", { verfuegbarkeitGrund: "auth" });
  const unlinked = exchange("f", { state: "unavailable", verfuegbarkeitGrund: "nicht_in_liste" });
  const others = [unheard, unlinked, exchange("mt", { platform: "mt5" })];
  const { shown, hiddenCount } = exchangeAccounts([...all, ...others], { "crypto-b": true });
  expect([shown.map(({ id }) => id), hiddenCount]).toEqual([["crypto-a", "crypto-c", "crypto-e"], 1]);
});

test("positions stay in the table while the server can't reach their exchange", async () => {
  let isAway = false;
  const positions = () => {
    if (isAway) throw 502;
    return { ok: true, futures: { positions: [LONG] } };
  };
  installHost({ api: serverOf({ "/api/crypto/trade/positions": positions }) });
  const exchange = { id: "crypto-bitget", platform: "crypto", label: "Bitget", enabled: true } as Connection;
  const become = (state: string) => act(async () => BrokerStore.getState().setConnections([{ ...exchange, state }]));
  await become("connected");
  render(createElement(CryptoPositionsSections, { panelId: "positions", versteckt: {} }));
  await vi.waitFor(() => screen.getByText("BTCUSDT"));
  isAway = true;
  await become("connecting");
  await act(async () => refreshCryptoPositions());
  expect(screen.getByText("BTCUSDT")).toBeTruthy();
});

test("a visible loss is updated every few seconds, even if the server doesn't report the change", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const place = document.body.appendChild(document.createElement("div"));
  onTestFinished(watchPlace("positions", place));
  const stream = pushChannel<PositionsStreamEvent>();
  let unrealizedPL = -122.84;
  const positions = () => ({ ok: true, futures: { positions: [{ ...LONG, unrealizedPL }] } });
  installHost({
    api: serverOf({ "/api/crypto/trade/positions": positions }),
    cryptoStrom: { start: async () => true, stop: async () => true, onEreignis: stream.on },
  });
  const exchange = { id: "crypto-okx", platform: "crypto", label: "OKX", enabled: true, state: "connected" };
  BrokerStore.getState().setConnections([exchange as Connection]);
  render(createElement(CryptoPositionsSections, { panelId: "positions", versteckt: {} }));
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await pass(100);
  stream.send({ art: "verbunden", boerse: "okx" });
  await pass(100);
  unrealizedPL = -302.84;
  await pass(3100);
  expect(screen.getAllByText("−302.84")).toHaveLength(2);
});

test("if another order holds a third of a position, closing the rest isn't reported as closing all of it", async () => {
  const position = { ...LONG, size: 0.3, available: 0.2, cTime: "5" };
  const orders: unknown[] = [];
  const api = serverOf({
    "/api/crypto/trade/positions": () => ({ ok: true, futures: { positions: [position] } }),
    "/api/crypto/trade/order": ({ body }) => ({ orderId: String(orders.push(body)) }),
    "/api/crypto/trade/order-info": () => ({ found: true, orderId: "1", status: "filled", gefuellteMenge: 0.2 }),
  });
  installHost({ api });
  const exchange = { id: "crypto-bitget", platform: "crypto", label: "Bitget", enabled: true, state: "connected" };
  BrokerStore.getState().setConnections([exchange as Connection]);
  render(createElement(CryptoPositionsSections, { panelId: "positions", versteckt: {} }));
  await act(async () => refreshCryptoPositions());
  fireEvent.click(await vi.waitFor(() => screen.getByRole("button", { name: new RegExp(t("positions.close")) })));
  // Screen readers read the question at once.
  expect(screen.getByRole("alert").textContent).toMatch(/^67 % schliessen: 0.2 LONG/);
  fireEvent.click(screen.getByRole("button", { name: t("positions.kryptoAusfuehren") }));
  await vi.waitFor(() => expect(toast.list()[0]?.text).toContain("0.2 geschlossen"));
  expect(orders).toMatchObject([{ size: "0.2" }]);
});

test("a position doesn't show how an earlier position was closed", () => {
  const end = { art: "beendet", grund: "zeit", orderOffen: false } as const;
  const outcome = makerOutcome(end, "0.02", 1, "close", "5");
  noteRun("r1", { key: makerRunKey("bitget", "BTCUSDT", "long"), outcome });
  const lineOf = (cTime: string) =>
    render(createElement(RunLines, { exchange: "bitget", position: { ...LONG, cTime } })).container.textContent;
  expect([lineOf("5"), lineOf("9")]).toEqual([expect.stringContaining("Geduld"), ""]);
});

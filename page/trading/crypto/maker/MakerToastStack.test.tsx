import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { installHost, serverOf } from "../../../state/test-host";
import { steadyNow } from "../../../state/when";
import { toast } from "../../../ui";
import { closeQuestion, leaveOpen } from "../../commands/running-commands";
import { MakerToastStack } from "./MakerToastStack";
import { makerRunStoppers, noteRun, RunsStore, runOf } from "./maker-runs";
import { OpeningRunLines } from "./RunLines";
import { type MakerRunOutcome, UNDELIVERED_STOP } from "./run-types";

const KEY = "bitget|BTCUSDT|long";
const ABORTED: Omit<MakerRunOutcome, "zeitMs"> = {
  art: "teilgefuellt",
  grund: "abbruch",
  orderOffen: false,
  schritte: 2,
  menge: "1",
  gefuellt: "0.4",
  rest: "0.6",
  aktion: "close",
};

const RULE = { pricePrecision: 1, quantityPrecision: 3, minTradeAmount: 0.001, minTradeUsdt: 5, sizeStep: 0.001 };
const POSITION = { symbol: "BTCUSDT", holdSide: "long", size: 3, available: 3, cTime: "5" };

const orders: object[] = [];
let positions: object[];

beforeEach(() => {
  vi.useFakeTimers();
  RunsStore.setState({ runs: {} });
  orders.length = 0;
  positions = [POSITION];
  const server = serverOf({
    "/api/crypto/trade/positions": () => ({ ok: true, futures: { positions } }),
    "/api/crypto/trade/meta": ({ url }: { url: string }) =>
      url.includes("BTCUSDT")
        ? { ok: true, exchange: "bitget", symbol: "BTCUSDT", market: "futures", rule: RULE }
        : new Promise(() => {}),
    "/api/crypto/trade/order": ({ body }: { body?: unknown }) => {
      orders.push(typeof body === "string" ? JSON.parse(body) : (body as object));
      return { ok: true, orderId: "1" };
    },
  });
  installHost({ api: { fetch: server.fetch } });
});
afterEach(() => {
  cleanup();
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const end = (outcome: Partial<MakerRunOutcome>, key = KEY) =>
  act(() =>
    noteRun("r1", {
      ...runOf("r1"),
      key,
      outcome: { ...ABORTED, zeitMs: steadyNow(), ...outcome },
      progress: undefined,
    }),
  );

function showRunning() {
  const stop = vi.fn();
  makerRunStoppers.set("r1", stop);
  const progress = { orderPreis: 64_000.1, schritte: 2, restMenge: "0.6", ort: "server", aktion: "close" } as const;
  noteRun("r1", { key: KEY, progress: { ...progress, startMs: Date.now() - 30_000 } });
  render(<MakerToastStack />);
  return stop;
}

test("an active run shows the price of its order and its running time", async () => {
  showRunning();
  screen.getByText("BTCUSDT Long schließen");
  screen.getByText("Order liegt bei 64000.10");
  await pass(2000);
  screen.getByText("2× nachgezogen · 32 s · noch 0.6");
});

test("the rest is closed without another question, but only when no order is left in the market", async () => {
  const stop = showRunning();
  press("Jetzt sofort schließen");
  expect(stop).not.toHaveBeenCalled();
  press("Ja, jetzt");
  expect(stop).toHaveBeenCalledTimes(1);
  expect(orders).toEqual([]);
  await pass(1000);
  end({});
  await pass(100);
  expect(orders).toMatchObject([{ side: "long", action: "close", orderType: "market", size: "0.6" }]);
  expect(RunsStore.getState().runs).toEqual({});
});

test.each<[string, Partial<MakerRunOutcome>, number]>([
  ["an order is still in the market", { orderOffen: true }, 1000],
  ["the result of the run isn't known", { grund: "zustand_unbekannt" }, 1000],
  ["the run ended too late", {}, 121_000],
])("nothing is closed automatically if %s", async (_name, outcome, after) => {
  showRunning();
  press("Jetzt sofort schließen");
  press("Ja, jetzt");
  await pass(after);
  end(outcome);
  await pass(100);
  expect(orders).toEqual([]);
  const mayClose = screen.queryByRole("button", { name: "Sofort zum Marktpreis" }) !== null;
  expect([mayClose, screen.queryByText(/^Erst die liegende Order/) !== null]).toEqual(
    after > 120_000 ? [true, false] : [false, true],
  );
});

test("a question before a close is shown above the page, and the notice stays until the close is sent", async () => {
  leaveOpen("before", [{ account: "crypto-bitget", symbol: "BTCUSDT", side: "long" }], "may still run");
  onTestFinished(() => closeQuestion("before"));
  render(<MakerToastStack />);
  end({ art: "nicht_gefuellt", grund: "zeit" });
  await pass(100);
  press("Sofort zum Marktpreis");
  press("Ja, jetzt");
  await pass(100);
  expect(orders).toEqual([]);
  screen.getByText("BTCUSDT Long: NICHT geschlossen");
  const [question] = toast.overPage(toast.list());
  act(() => question?.action?.onClick());
  await pass(100);
  expect(orders).toMatchObject([{ size: "0.6" }]);
  expect(screen.queryByText("BTCUSDT Long: NICHT geschlossen")).toBeNull();
});

test.each<[string, object, { sent: object[]; says: RegExp | null }]>([
  [
    "the position is closed",
    {},
    { sent: [{ side: "long", action: "close", orderType: "market", size: "0.6" }], says: null },
  ],
  [
    "nothing is sent if the position is reserved by an order",
    { available: 0 },
    { sent: [], says: /^Die ganze Position wartet schon/ },
  ],
])("a close from the notice while no panel shows the account: %s", async (_name, position, { sent, says }) => {
  render(<MakerToastStack />);
  end({ cTime: "5" });
  await pass(100);
  positions = [{ ...POSITION, ...position }];
  await pass(4000);
  press("Sofort zum Marktpreis");
  press("Ja, jetzt");
  await pass(3000);
  expect(orders).toMatchObject(sent);
  expect(orders).toHaveLength(sent.length);
  if (says) screen.getByText(says);
  else expect(screen.queryByRole("button", { name: "Sofort zum Marktpreis" })).toBeNull();
});

test("if the rest can't be read, nothing is closed", async () => {
  render(<MakerToastStack />);
  end({ cTime: "5", rest: "0,6 BTC" });
  await pass(100);
  press("Sofort zum Marktpreis");
  press("Ja, jetzt");
  await pass(3000);
  expect(orders).toEqual([]);
  screen.getByText("Ungültiger Betrag.");
});

test("a whole position can be closed without the pair's rules", async () => {
  positions = [{ ...POSITION, symbol: "NEWUSDT" }];
  render(<MakerToastStack />);
  end({ cTime: "5", gefuellt: "0", rest: "3" }, "bitget|NEWUSDT|long");
  await pass(100);
  press("Sofort zum Marktpreis");
  press("Ja, jetzt");
  await pass(100);
  expect(orders).toMatchObject([{ symbol: "NEWUSDT", action: "close", size: "3" }]);
});

test.each<[string, Partial<MakerRunOutcome>]>([
  ["the run's order was also cancelled", { art: "nicht_gefuellt", grund: "fremd_storniert" }],
  ["the run had already filled a part", {}],
  ["a close at the market price came too late", { art: "fehler", grund: "fehler", text: "Position hat sich geändert" }],
])("a position that was closed by its stop is reported as closed: %s", async (_name, outcome) => {
  render(<MakerToastStack />);
  positions = [{ ...POSITION, cTime: "9" }];
  end({ cTime: "5", ...outcome });
  expect(screen.queryByText(/NICHT|unverändert/)).toBeNull();
  await pass(100);
  screen.getByText("BTCUSDT Long: Position ist geschlossen");
  expect(screen.queryByText(/NICHT|unverändert|noch offen/)).toBeNull();
  expect(screen.queryByRole("button", { name: "Sofort zum Marktpreis" })).toBeNull();
  // The user must be told that another position is open on the same side.
  screen.getByText("Auf dieser Seite ist inzwischen eine andere Position offen.");
  positions = [];
  await pass(4000);
  expect(screen.queryByText(/andere Position offen/)).toBeNull();
});

test.each([
  ["that was partly closed by a target", 0.25, "0.25"],
  ["that was enlarged meanwhile", 3, "0.6"],
])("a position %s isn't reported as unchanged, and only the intended amount is closed", async (_, size, rest) => {
  positions = [{ ...POSITION, size, available: size }];
  render(<MakerToastStack />);
  end({ cTime: "5", art: "nicht_gefuellt", grund: "fremd_storniert" });
  await pass(100);
  screen.getByText("BTCUSDT Long: NICHT geschlossen");
  expect(screen.queryByText(/unverändert/)).toBeNull();
  screen.getByText(new RegExp(`^Auf dieser Seite noch offen: ${size} ·`));
  press("Sofort zum Marktpreis");
  screen.getByText(`${rest} sofort schließen?`);
});

test("an unclear end isn't reported as a failure", () => {
  render(<MakerToastStack />);
  end({ art: "nicht_gefuellt", grund: "zustand_unbekannt", aktion: "open", schritte: 0 });
  expect(screen.queryByText(/NICHT|keine Position/)).toBeNull();
  screen.getByText("Die Börse hat nicht beantwortet, was aus der Order wurde.");
});

test.each([
  ["stays in the order panel if the command to stop the run never arrived", UNDELIVERED_STOP, 1],
  ["is only shown in a notice if the run never began", "rejected", 0],
])("a failure before the run moved its order %s", (_, text, count) => {
  render(<OpeningRunLines exchange="bitget" pair="BTCUSDT" />);
  end({ art: "fehler", grund: "fehler", text, aktion: "open", schritte: 0 });
  expect(screen.queryAllByRole("button")).toHaveLength(count);
});

test("the notice of a filled run disappears after six seconds, but not while the pointer is on it", async () => {
  render(<MakerToastStack />);
  end({ art: "gefuellt", grund: "gefuellt", menge: "0.1", auftrag: "1" });
  const message = screen.getByText("BTCUSDT Long: 1 geschlossen");
  const toast = screen.getByRole("status");
  fireEvent.pointerEnter(toast);
  await pass(60_000);
  expect(message.isConnected).toBe(true);
  fireEvent.pointerLeave(toast);
  await pass(5900);
  expect(message.isConnected).toBe(true);
  await pass(200);
  expect(message.isConnected).toBe(false);
});

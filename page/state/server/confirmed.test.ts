import { beforeEach, expect, test, vi } from "vitest";
import { installHost, serverOf } from "../test-host";
import { cryptoConnectionsApi, cryptoTradeApi } from "./crypto-routes";
import { journalApi, type NewJournalNote } from "./journal-routes";
import { LIST_LAG_MS } from "./list-lag";
import { positionTpslApi, tpslSchalterApi } from "./tpsl-routes";

const TRADE = "/api/crypto/trade";
const PLACE = { symbol: "BTCUSDT", exchange: "bitget" };
const STOP = { orderId: "1", planType: "loss_plan" } as const;
const OLD = [{ orderId: "1", triggerPrice: 90 }, { orderId: "2" }];
const NOTES = [{ id: 1, notiz: "old" }];
const NEW = { notiz: "new", kontoId: "a" } as NewJournalNote;
const futures = { leverage: { long: 10 }, marginMode: "isolated", availableUsdt: 5 };

beforeEach(() => {
  vi.useFakeTimers();
  const { fetch } = serverOf({
    [`${TRADE}/order`]: () => ({ ok: true }),
    [`${TRADE}/orders`]: () => ({ ok: true, orders: OLD }),
    [`${TRADE}/plan-order`]: ({ method }) => ({ ok: true, ...(method === "GET" && { plans: OLD }) }),
    [`${TRADE}/position-tpsl`]: ({ method }) => ({ ok: true, ...(method === "GET" && { plans: OLD }) }),
    [`${TRADE}/leverage`]: () => ({ leverage: { long: 5 }, marginMode: "crossed" }),
    [`${TRADE}/meta`]: () => ({ futures }),
    "/api/personal-journal/notiz": ({ method }) => ({ ok: true, id: 2, ...(method === "GET" && { notizen: NOTES }) }),
    "/api/crypto/tpsl-schalter": ({ method }) => ({ aktiv: method === "POST" }),
  });
  installHost({ api: { fetch } });
  return () => vi.useRealTimers();
});

test.each<[string, () => Promise<unknown>, () => Promise<unknown>, now: unknown, later: unknown]>([
  [
    "a cancelled order",
    () => cryptoTradeApi.cancelOrder("futures", "BTCUSDT", "1", "bitget"),
    async () => (await cryptoTradeApi.orders(PLACE)).orders,
    [OLD[1]],
    OLD,
  ],
  [
    "a cancelled trigger order",
    () => cryptoTradeApi.cancelPlanOrder("BTCUSDT", "1", "bitget"),
    async () => (await cryptoTradeApi.planOrders(PLACE)).plans,
    [OLD[1]],
    OLD,
  ],
  [
    "a moved stop",
    () => positionTpslApi.modify({ ...PLACE, ...STOP, triggerPrice: "95" }),
    async () => (await positionTpslApi.list("BTCUSDT", "bitget")).plans,
    [{ orderId: "1", triggerPrice: "95" }, OLD[1]],
    OLD,
  ],
  [
    "a deleted stop",
    () => positionTpslApi.cancel({ ...PLACE, ...STOP }),
    async () => (await positionTpslApi.list("BTCUSDT", "bitget")).plans,
    [OLD[1]],
    OLD,
  ],
  [
    "a new leverage",
    () => cryptoTradeApi.setLeverage({ ...PLACE, leverage: 5 }),
    async () => (await cryptoTradeApi.meta("BTCUSDT", "futures", "bitget")).futures,
    { ...futures, leverage: { long: 5 }, marginMode: "crossed" },
    futures,
  ],
  [
    "a switch for growing stops",
    () => tpslSchalterApi.set("BTCUSDT", true),
    () => tpslSchalterApi.get("BTCUSDT"),
    { aktiv: true },
    { aktiv: false },
  ],
  [
    "a new note",
    () => journalApi.addNote(NEW),
    () => journalApi.notes(30),
    { notizen: [{ ...NEW, id: 2 }, ...NOTES] },
    { notizen: NOTES },
  ],
  ["a deleted note", () => journalApi.deleteNote("1"), () => journalApi.notes(30), { notizen: [] }, { notizen: NOTES }],
])("%s is shown at once, although the server lists it seconds later", async (_, change, read, now, later) => {
  await change();
  expect(await read()).toMatchObject(now as object);
  vi.advanceTimersByTime(LIST_LAG_MS);
  expect(await read()).toMatchObject(later as object);
});

test("the newest of two notes about the same position comes first, although the server lists both later", async () => {
  let id = 2;
  const add = () => ({ ok: true, id: id++ });
  const { fetch } = serverOf({
    "/api/personal-journal/notiz": ({ method }) => (method === "GET" ? { notizen: NOTES } : add()),
  });
  installHost({ api: { fetch } });
  for (const notiz of ["first", "second"]) await journalApi.addNote({ ...NEW, notiz, positionKey: "p" });
  expect(await journalApi.notes(30)).toMatchObject({ notizen: [{ notiz: "second" }, { notiz: "first" }, ...NOTES] });
});

test("an exchange counts as linked or unlinked only when the server's list shows it", async () => {
  let connections: object[] = [];
  const change = ({ method }: { method?: string }) => {
    setTimeout(() => (connections = method === "POST" ? [{ exchange: "okx" }] : []), 1500);
    return { ok: true };
  };
  const server = serverOf({
    "/api/crypto/connect": change,
    "/api/crypto/connections": () => ({ ok: true, connections }),
  });
  installHost({ api: server });
  const seen: number[] = [];
  const note = () => seen.push(connections.length);
  void cryptoConnectionsApi.connect({ exchange: "okx", apiKey: "k", apiSecret: "s" }).then(note);
  await vi.advanceTimersByTimeAsync(5000);
  void cryptoConnectionsApi.disconnect("okx").then(note);
  await vi.advanceTimersByTimeAsync(5000);
  expect(seen).toEqual([1, 0]);
});

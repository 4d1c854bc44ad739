import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MtDealsPart } from "../../state/server/journal-routes";
import { installHost, serverOf } from "../../state/test-host";
import type { Connection } from "../../state/types";

const HOUR = 3_600_000;
let deals: object[];
let parts: MtDealsPart[];
let asked: [string, number][];
let answer: (part: MtDealsPart) => unknown;
let syncMtDealsToJournal: typeof import("./deal-sync").syncMtDealsToJournal;
let startJournalDealSync: typeof import("./deal-sync").startJournalDealSync;

beforeEach(async () => {
  vi.useFakeTimers();
  deals = [{ ticket: 1 }];
  parts = [];
  asked = [];
  answer = (part) => ({ abgelegt: part.deals.length });
  const server = serverOf({
    "/api/personal-journal/mt-deals": ({ body }) => {
      parts.push(body as MtDealsPart);
      return answer(body as MtDealsPart);
    },
  });
  installHost({
    api: server,
    bridge: {
      historyDeals: async ({ connection_id, days }: Record<string, unknown>) => {
        asked.push([String(connection_id), Number(days)]);
        return { ok: true, result: { deals, truncated: false } };
      },
    },
  });
  vi.resetModules();
  const { BrokerStore } = await import("../../state/accounts/broker-store");
  ({ syncMtDealsToJournal, startJournalDealSync } = await import("./deal-sync"));
  const account = (id: string, more: object = {}) =>
    ({ id, platform: "mt5", local: true, enabled: true, ...more }) as Connection;
  const others = [
    account("off", { enabled: false }),
    account("far", { local: false }),
    account("x", { platform: "crypto" }),
  ];
  BrokerStore.setState({ connections: [account("A"), ...others] });
});
afterEach(() => vi.useRealTimers());

const days = () => asked.splice(0).map(([, count]) => count);

test("only accounts on this computer are copied, in parts that the server accepts", async () => {
  deals = Array.from({ length: 401 }, (_, ticket) => ({ ticket }));
  expect(await syncMtDealsToJournal()).toEqual({ konten: 1, deals: 401, abgelegt: 401, fehler: [] });
  expect(parts.map((part) => [part.teil, part.teile, part.total, part.deals.length])).toEqual([
    [1, 2, 401, 400],
    [2, 2, 401, 1],
  ]);
  expect(parts.flatMap((part) => part.deals)).toEqual(deals);
  expect(asked).toEqual([["A", 90]]);
});

test("after a successful run, only one day is read, but after a long pause everything", async () => {
  deals = [];
  await syncMtDealsToJournal();
  vi.advanceTimersByTime(19 * HOUR);
  await syncMtDealsToJournal();
  vi.advanceTimersByTime(21 * HOUR);
  await syncMtDealsToJournal();
  expect(days()).toEqual([90, 1, 90]);
  expect(parts[0]).toMatchObject({ total: 0, teil: 1, teile: 1, deals: [] });
});

test("if one part fails, the next parts aren't sent, and the next run reads everything again", async () => {
  deals = Array.from({ length: 900 }, (_, ticket) => ({ ticket }));
  answer = ({ teil }) => (teil === 2 ? Promise.reject(500) : { abgelegt: 400 });
  expect(await syncMtDealsToJournal()).toMatchObject({ abgelegt: 400, fehler: [expect.stringMatching(/^A: /)] });
  expect(parts).toHaveLength(2);
  await syncMtDealsToJournal();
  expect(days()).toEqual([90, 90]);
});

test("there is a minute between two runs, until the sync is stopped", async () => {
  const log = vi.fn();
  const stop = startJournalDealSync(log);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(log).toHaveBeenCalledWith("tagebuch-sync: 1 MT-Konten, 1 Deals gelesen, 1 neu abgelegt");
  await vi.advanceTimersByTimeAsync(60_000);
  stop();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(log).toHaveBeenCalledTimes(2);
});

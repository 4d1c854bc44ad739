import { readdirSync, readFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { BridgeAccountEvent, BridgePositionsEvent } from "../../src/page-api/types";
import { AccountClockStore, tellAccountClock } from "../state/accounts/account-clock";
import { accountNewsNow, followAccounts } from "../state/accounts/account-news";
import { setBridgeDataEnabled } from "../state/accounts/bridge-data";
import { BrokerStore } from "../state/accounts/broker-store";
import { loadHistoryDeals } from "../state/accounts/closed-deals";
import { resetConnectionMemory } from "../state/accounts/connections";
import { accountKey, onOtherAccount } from "../state/accounts/identity";
import { loadSymbols, SymbolListsStore } from "../state/accounts/symbols/symbol-lists";
import { barsCacheKey, getCachedBars, putCachedBars } from "../state/prices/bars-cache";
import { reloadPersistedStores } from "../state/storage/create-store";
import { installHost, pushChannel, serverOf } from "../state/test-host";
import { forgetAccount } from "../state/trade-route/forget-account";
import type { Connection } from "../state/types";
import { wait } from "../state/wait";

interface Play {
  learn(): unknown;
  /** Returns true if the data from `learn` is still used for the connection. */
  knows(): boolean;
}

/** The key of the data identifies the account itself, not only its connection. */
const KEYED = /\b(account|ticket|quote)Key\(/;

/**
 * All data about accounts that the page keeps for longer than a view exists. Another account can sign in on the same
 * connection, so each row says how its data is kept apart, or why the data may stay.
 */
const REMEMBERED: Record<string, Play | typeof KEYED | `it ${string}`> = {
  "chart/live/account-bars remoteOffsets": KEYED,
  "chart/panel/use-trading-week weeks": KEYED,
  "chart/positions-filter-store ChartPositionsFilterStore": "it is the user's choice",
  "feeds/chart-data/broker-symbol-lists-store BrokerSymbolListsStore": "it is derived from SymbolListsStore",
  "indicators/history/earlier-periods askedUntil": KEYED,
  "positions/close-all/close-all-desk CloseAllStore": "it names no account",
  "positions/close-all/close-positions outcomes": KEYED,
  "positions/journal/deal-sync cleanSince": KEYED,
  "state/accounts/account-clock AccountClockStore": {
    learn: () => tellAccountClock("A", 5 * 3600),
    knows: () => "A" in AccountClockStore.getState().ahead,
  },
  "state/accounts/account-news AccountNewsStore": {
    learn: () => hold({ openPrice: 1, currentPrice: 1.1, profit: 5000 }),
    knows: () => accountNewsNow().positions.get("A")?.moveValues.has("EURUSD") ?? false,
  },
  "state/accounts/bridge-pushes wanted":
    "it contains what views have requested, for whatever account is on the connection",
  "state/accounts/bridge-pushes relayedIds": "it is about the connection",
  "state/accounts/broker-names-store BrokerNamesStore": "it is the user's name for the connection",
  "state/accounts/broker-store BrokerStore": "it is derived from the list of connections and SymbolListsStore",
  "state/accounts/history-upload lastUploads": "it names brokers",
  "state/accounts/identity IdentityStore": "it is the store that recognises another account",
  "state/accounts/symbols/shown-decimals known": KEYED,
  "state/accounts/symbols/symbol-list-status listComplete": "it is derived from SymbolListsStore",
  "state/accounts/symbols/symbol-list-status pendingLoads": "it is emptied after loading",
  "state/accounts/symbols/symbol-lists SymbolListsStore": {
    learn: () => loadSymbols("A"),
    knows: () => SymbolListsStore.getState().lists.get("A")?.symbols[0]?.name === "first",
  },
  "state/accounts/symbols/symbol-lists polls": "it ends with the list",
  "state/accounts/symbols/symbol-lists running": "it ends with the request",
  "state/accounts/symbols/symbol-lists turns": "it only delays the next request",
  "state/broker-context/prefetch-history prefetched": KEYED,
  "state/notes/note-desk NoteDeskStore": "it is the note that the user is writing",
  "state/notes/note-desk drafts": "it contains the user's unfinished notes",
  "state/price-freshness/market-rests closed": KEYED,
  "state/prices/bars-cache cache": {
    learn: () => putCachedBars(barsOfA(), [{ time: 1, open: 1, high: 1, low: 1, close: 1 }]),
    knows: () => getCachedBars(barsOfA()) !== null,
  },
  "state/server/bridge-routes waits": "it contains only times",
  "state/trade-route/open-tickets TicketsStore": "it says where orders go now",
  "state/trade-route/quick-order QuickOrderStore": "it says where orders go now",
  "state/trade-route/trade-source-store TradeSourceStore": "it is the user's choice",
  "trading/commands/running-commands CommandsStore": "it must check commands until their outcome is known",
  "trading/crypto/pair/account-news accounts": "it loads all its data again",
  "trading/crypto/sending/exchange-follow-up stored": KEYED,
  "trading/crypto/sending/send-exchange-command keysBeingSent": "it contains only ids of commands",
  "trading/crypto/sending/send-exchange-command followUps": "it contains only ids of commands",
  "trading/metatrader/sending/follow-up followUps": "it contains only ids of commands",
  "trading/metatrader/sending/open-commands open": KEYED,
  "trading/metatrader/sending/part-closes PartClosesStore": KEYED,
  "trading/metatrader/sending/send-command sendingIds": "it contains only ids of commands",
  "trading/metatrader/ticket/ticket-forms forms": KEYED,
  "trading/use-panel-connection answers": KEYED,
  "trading/use-panel-connection soleAccounts": "it says where orders go now",
};

const barsOfA = () => barsCacheKey(accountKey("A"), "EURUSD", "M5");

test("all data that is stored by account is in the table", () => {
  const files = readdirSync("page", { recursive: true, encoding: "utf8" }).map((file) => file.replaceAll("\\", "/"));
  const made = /new (?:Map|Set|SharedSources)\b|create(?:Persisted)?Store\b|createPanelForms\b|storedCommands\b/.source;
  const declared = new RegExp(`^(?:export )?(?:const|let) (\\w+)\\b(?:: [^=\\n]+)? =\\s+(?:${made})`, "gm");
  const found = files.flatMap((file) => {
    const code =
      /(?<!\.test)\.tsx?$/.test(file) && !/test-\w+\.tsx?$/.test(file) ? readFileSync(`page/${file}`, "utf8") : "";
    if (!/connectionId|connection_id|kontoId|(account|ticket|quote)Key|account: string/.test(code)) return [];
    const names = [...code.matchAll(declared)].flatMap(([, name = ""]) =>
      /^([A-Z_]+|listeners)$/.test(name) ? [] : name,
    );
    return names.map((name) => [`${file.replace(/\.tsx?$/, "")} ${name}`, code] as const);
  });
  expect(found.map(([name]) => name).sort()).toEqual(Object.keys(REMEMBERED).sort());
  for (const [name, code] of found) if (REMEMBERED[name] === KEYED) expect(code, name).toMatch(KEYED);
});

const positions = pushChannel<BridgePositionsEvent>();
const figures = pushChannel<BridgeAccountEvent>();
let broker: string;
let deals: (ReturnType<typeof dealOf> | null)[];
/** The delay of the next list of deals, in ms. */
let lateMs: number;
/** A request for more days fails, because the answer would be too large. */
let mostDays: number;
/** How many lists of deals were requested. */
let asked: number;
let symbol: string;
let stop: () => void;

const hold = (position: object) =>
  positions.send({
    connection_id: "A",
    positions: [{ ticket: "1", symbol: "EURUSD", type: "buy", volume: 1, ...position }],
  } as unknown as BridgePositionsEvent);
const tellMoney = (balance: number, currency = "EUR") =>
  figures.send({ connection_id: "A", balance, currency } as BridgeAccountEvent);
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const dealOf = (ticket: number, daysAgo: number) => ({ ticket, time: Date.now() / 1000 - daysAgo * 86_400 });

beforeEach(async () => {
  vi.useFakeTimers();
  localStorage.clear();
  reloadPersistedStores();
  [broker, deals, symbol, lateMs] = ["Nordwind", [dealOf(1, 20), dealOf(2, 3)], "first", 0];
  [mostDays, asked] = [Number.POSITIVE_INFINITY, 0];
  installHost({
    api: serverOf({
      "/api/bridge/data": () => ({
        connected: true,
        connections: [{ connectionId: "A", broker, status: "connected" }],
      }),
    }),
    bridge: {
      onPositions: positions.on,
      onAccount: figures.on,
      historyDeals: async ({ days }) => {
        asked++;
        if (Number(days) > mostDays) return { ok: false, error: "response too large" };
        const since = Date.now() / 1000 - Number(days) * 86_400;
        const listed = deals.filter((deal) => !deal || deal.time >= since);
        const ms = lateMs;
        lateMs = 0;
        if (ms > 0) await wait(ms);
        return { ok: true, result: { deals: listed } };
      },
      symbols: async () => ({ ok: true, result: { symbols: [{ name: symbol }] } }),
    },
  });
  BrokerStore.setState({ connections: [{ id: "A", platform: "mt5", state: "connected", local: true } as Connection] });
  setBridgeDataEnabled(true);
  stop = followAccounts(() => {});
  tellMoney(10_000);
  await loadHistoryDeals("A", 90);
  await pass(20_000);
});
afterEach(() => {
  stop();
  resetConnectionMemory();
  setBridgeDataEnabled(false);
  vi.useRealTimers();
});

const PLAYS = Object.values(REMEMBERED).filter((row): row is Play => typeof row === "object" && "learn" in row);
const known = () => PLAYS.map((play) => play.knows());

describe("a change of the account on a connection", () => {
  test.each<[string, () => unknown]>([
    ["has another currency", () => tellMoney(10_000, "JPY")],
    ["has another broker", () => (broker = "Bergstein")],
    [
      "has the same broker and currency",
      () => {
        deals = [dealOf(8, 30), dealOf(9, 1)];
        tellMoney(500);
      },
    ],
    [
      "has the same balance",
      () => {
        deals = [dealOf(8, 30), dealOf(9, 0.5)];
        // The journal sends the same request every minute.
        void loadHistoryDeals("A", 1);
      },
    ],
    ["signs in after the user has removed the first account", () => forgetAccount("A")],
  ])("all data of the first account is dropped if the second one %s", async (_, signIn) => {
    for (const play of PLAYS) await play.learn();
    const former = accountKey("A");
    expect(known()).not.toContain(false);
    symbol = "second";
    signIn();
    await pass(4000);
    expect(known()).not.toContain(true);
    expect(accountKey("A")).not.toBe(former);
  });

  test.each<[string, () => unknown]>([
    [
      "a closed trade",
      () => {
        deals = [...deals, dealOf(3, 0)];
        tellMoney(10_100);
      },
    ],
    [
      "a long list that arrives after a shorter one with a newer trade",
      () => {
        lateMs = 1000;
        void loadHistoryDeals("A", 90);
        deals = [...deals, dealOf(3, 0)];
        tellMoney(10_100);
      },
    ],
    [
      "a program that lists only today's deals",
      () => {
        deals = [dealOf(3, 0)];
        tellMoney(10_100);
      },
    ],
    [
      "a list of deals that can't be read",
      () => {
        deals = [null];
        tellMoney(10_100);
      },
    ],
    [
      "an account whose history isn't loaded yet",
      () => {
        deals = [];
        tellMoney(0);
      },
    ],
    ["a server that doesn't name the broker", () => (broker = "")],
  ])("%s doesn't count as another account", async (_, happen) => {
    const heard = vi.fn();
    const leave = onOtherAccount(heard);
    happen();
    await pass(4000);
    leave();
    expect(heard).not.toHaveBeenCalled();
  });

  test("if the server reports the new account later than the bridge, it doesn't count as a third account", async () => {
    const heard = vi.fn();
    const leave = onOtherAccount(heard);
    tellMoney(10_000, "JPY");
    await pass(6000);
    broker = "Bergstein";
    await pass(60_000);
    broker = "Südlicht";
    await pass(6000);
    leave();
    expect(heard).toHaveBeenCalledTimes(2);
  });

  test("if there are too many deals for one answer, they aren't requested again and again", async () => {
    mostDays = 2;
    deals = [...deals, dealOf(3, 0)];
    const minute = async () => {
      asked = 0;
      await loadHistoryDeals("A", 1);
      await pass(4000);
      return asked;
    };
    expect([(await minute()) > 1, await minute()]).toEqual([true, 1]);
  });
});

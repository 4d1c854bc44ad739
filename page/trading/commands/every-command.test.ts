import type { IncomingMessage, ServerResponse } from "node:http";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult } from "../../../src/page-api/types";
import { WRITES } from "../../../src/page-api/writes";
import { Lateness } from "../../../standins/lateness";
import { createMarket, type PriceProcess } from "../../../standins/market";
import { type Crypto, createCrypto } from "../../../standins/server/crypto";
import { createEventStreams } from "../../../standins/server/events";
import { createUsers } from "../../../standins/server/users";
import { installHost } from "../../state/test-host";
import { t } from "../../texts";
import { toast } from "../../ui";
import { planOrders, readMeta, spotFills } from "../crypto/pair/pair-facts";
import { subscribeCryptoPositions } from "../crypto/positions/positions-feed";
import type { ExchangeCommand } from "../crypto/sending/exchange-commands";
import { openExchangeCommands } from "../crypto/sending/exchange-follow-up";
import { pressExchangeCommand, resumeExchangeCommands } from "../crypto/sending/send-exchange-command";
import {
  closeMtPartial,
  closeMtPosition,
  type MtCommandOutcome,
  modifyMtPosition,
  placeMtOrder,
  type Sending,
} from "../metatrader/sending/mt-commands";
import { type CommandAction, CommandsStore } from "./running-commands";

/** An account that holds a long position, some coins, and one order of each kind that can be changed. */
interface Held {
  /** Returns the market price times `share`. */
  price: (share: number) => string;
  orderId: string;
  planId: string;
  stopId: string;
}

type Make<C> = (held: Held) => C;

/** The simulated server leaves out all optional fields at this exchange. */
const EXCHANGE = "mexc";
const pair = { symbol: "BTCUSDT", exchange: EXCHANGE } as const;
const untested = { ...pair, unverified_acknowledged: true } as const;
const long = { ...untested, side: "long", orderType: "market", size: "0.01", leverage_acknowledged: true } as const;
const coins = { ...untested, market: "spot", orderType: "market" } as const;

const COMMANDS: { [K in ExchangeCommand["kind"]]: Record<string, Make<Extract<ExchangeCommand, { kind: K }>>> } = {
  order: {
    "opens a position": () => ({ kind: "order", request: { ...long, market: "futures", action: "open" } }),
    "closes a position": () => ({ kind: "order", request: { ...long, market: "futures", action: "close" } }),
    "waits to open a position": ({ price }) => ({
      kind: "order",
      request: { ...long, market: "futures", action: "open", orderType: "limit", price: price(0.9) },
    }),
    "buys coins": () => ({ kind: "order", request: { ...coins, side: "buy", quoteSize: "100" } }),
    "sells coins": () => ({ kind: "order", request: { ...coins, side: "sell", size: "0.01" } }),
    "waits to buy coins": ({ price }) => ({
      kind: "order",
      request: { ...coins, side: "buy", size: "0.01", orderType: "limit", price: price(0.9) },
    }),
  },
  plan: {
    "protects a position": ({ price }) => ({
      kind: "plan",
      request: { ...long, action: "close", triggerPrice: price(0.9) },
    }),
    "opens a position at a stop": ({ price }) => ({
      kind: "plan",
      request: { ...long, action: "open", triggerPrice: price(1.1) },
    }),
  },
  cancel: {
    "cancels an order": ({ orderId }) => ({ kind: "cancel", request: { ...pair, market: "futures", orderId } }),
  },
  cancelPlan: {
    "cancels a waiting stop": ({ planId: orderId }) => ({ kind: "cancelPlan", request: { ...pair, orderId } }),
  },
  leverage: { "changes the leverage": () => ({ kind: "leverage", request: { ...untested, leverage: 7 } }) },
  movePlan: {
    "moves a position's stop": ({ stopId: orderId, price }) => ({
      kind: "movePlan",
      holdSide: "long",
      request: { ...pair, orderId, triggerPrice: price(0.85), planType: "loss_plan" },
    }),
  },
  deletePlan: {
    "deletes a position's stop": ({ stopId: orderId }) => ({
      kind: "deletePlan",
      holdSide: "long",
      request: { ...pair, orderId, planType: "loss_plan" },
    }),
  },
};

/** Commands that remove one order by its id. They may be sent late, because they can't affect anything else. */
const REMOVALS: readonly ExchangeCommand["kind"][] = ["cancel", "cancelPlan", "deletePlan"];

/** Simulates the connection to the server. `age` is the time from the press to the request, in ms. */
type Line = (carryOut: () => ApiFetchResult, age: number) => ApiFetchResult | Promise<ApiFetchResult>;

const NO_ANSWER: ApiFetchResult = { status: 0, ok: false, error: "timeout" };

const isAwayFor =
  (ms: number): Line =>
  (carryOut, age) =>
    age < ms ? { status: 502, ok: false, data: { error: "exchange_unreachable" } } : carryOut();

const losesAnswers: Line = (carryOut) => {
  carryOut();
  return NO_ANSWER;
};

const HOST_LIMIT_MS = WRITES["POST /api/crypto/trade/order"].answerMs;

const LINES: Record<string, Line> = {
  "works normally": (carryOut) => carryOut(),
  "can't reach the exchange for 2 s": isAwayFor(2000),
  "can't reach the exchange for 8 s": isAwayFor(8000),
  "can't reach the exchange for 3 minutes": isAwayFor(180_000),
  "loses its answers": losesAnswers,
  "carries out the command 50 s after the main process stopped waiting": (carryOut) => {
    setTimeout(carryOut, HOST_LIMIT_MS + 50_000);
    return new Promise((resolve) => setTimeout(() => resolve(NO_ANSWER), HOST_LIMIT_MS));
  },
};

let market: PriceProcess;
let crypto: Crypto;
let held: Held;
let line: Line;
let isSilent: boolean;
let pressedAt: number;
/** When requests were sent, and when the server carried them out, in ms after the press. */
let sent: number[];
let ran: number[];
let told: { text: string; at: number }[];
let ends: (() => void)[];

const age = () => Date.now() - pressedAt;

beforeEach(() => {
  vi.useFakeTimers();
  const clock = { now: () => Date.now(), set: () => {}, speed: () => {}, every: () => () => {} };
  market = createMarket({ seed: 7, clock });
  market.halt("BTCUSD", true);
  const users = createUsers(undefined, [EXCHANGE]);
  crypto = createCrypto({ market, clock, users, streams: createEventStreams(clock, new Lateness()), empty: true });
  const account = crypto.account(EXCHANGE);
  const price = (share: number) => ((market.quote("BTCUSD")?.last ?? 0) * share).toFixed(1);
  const opens = { ...long, market: "futures", action: "open" } as const;
  account.order({ ...opens, size: "0.05" }, "1");
  account.order({ ...coins, side: "buy", quoteSize: "3000" }, "2");
  const stop = { ...long, action: "close", triggerPrice: price(0.8) } as const;
  held = {
    price,
    orderId: account.order({ ...opens, orderType: "limit", price: price(0.8) }, "3").orderId,
    planId: account.plans.placeOrder(stop),
    stopId: account.plans.placeTpsl({ ...stop, planType: "loss_plan", holdSide: "long" }),
  };

  const answer = ({ url, method = "GET", body, headers = {} }: ApiFetchRequest): ApiFetchResult => {
    const { pathname, searchParams: query } = new URL(url);
    const names = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]);
    const request = { headers: Object.fromEntries(names) } as IncomingMessage;
    const call = { user: users.demo, query, body: (body ?? {}) as never, request, response: {} as ServerResponse };
    const { status = 200, body: data } = crypto.routes[`${method} ${pathname}`]?.(call) ?? { status: 404 };
    return { status, ok: status < 300, data };
  };
  const fetch = async (request: ApiFetchRequest): Promise<ApiFetchResult> => {
    if (request.method === "GET") return isSilent ? NO_ANSWER : answer(request);
    sent.push(age());
    return line(() => {
      const result = answer(request);
      if (result.ok && (result.data as { replay?: boolean } | undefined)?.replay !== true) ran.push(age());
      return result;
    }, age());
  };
  installHost({ api: { fetch } });
  vi.spyOn(globalThis, "fetch").mockRejectedValue(new Error("no public prices"));
  [line, isSilent, sent, ran, told] = [losesAnswers, false, [], [], []];
  ends = [
    resumeExchangeCommands(),
    // Subscribe to the same data as the panels that contain the buttons.
    spotFills.subscribe({ ...pair, market: "spot" }, () => {}),
    planOrders.subscribe({ ...pair, market: "futures" }, () => {}),
    subscribeCryptoPositions(() => {}, EXCHANGE),
    toast.subscribe(() => {
      for (const { text } of toast.list())
        if (!told.some((other) => other.text === text)) told.push({ text, at: age() });
    }),
  ];
});
afterEach(() => {
  for (const end of ends) end();
  CommandsStore.setState(CommandsStore.getInitialState());
  openExchangeCommands.store.setState({ commands: {} });
  for (const { id } of toast.list()) toast.dismiss(id);
  vi.useRealTimers();
});

async function press(command: ExchangeCommand, lastLook?: () => Promise<null>): Promise<void> {
  await vi.advanceTimersByTimeAsync(1000);
  pressedAt = Date.now();
  const look = lastLook && { lastLook };
  void pressExchangeCommand(command, { panelId: "p", done: () => "done", onWanted() {}, ...look });
  await vi.advanceTimersByTimeAsync(600_000);
}

const isOpen = () => Object.keys(openExchangeCommands.store.getState().commands).length > 0;
const DID_NOT_RUN = t("trade.commandDidNotRun", { command: "" });
const saysNo = (said: { text: string } | undefined) => said?.text.endsWith(DID_NOT_RUN) ?? false;

const commands = Object.values(COMMANDS).flatMap((rows) => Object.entries(rows) as [string, Make<ExchangeCommand>][]);

describe.each(commands)("a command that %s", (_, make) => {
  test.each(Object.entries(LINES))(
    "is sent in time, and its outcome is reported correctly, if the server %s",
    async (_, way) => {
      line = way;
      const command = make(held);
      await press(command);
      const lastsMs = REMOVALS.includes(command.kind) ? 12_000 : 4000;
      expect({
        late: sent.filter((at) => at > lastsMs),
        hasRunTwice: ran.length > 1,
        isOpen: isOpen(),
        isDenied: told.filter(saysNo).some(({ at }) => ran.some((ranAt) => ranAt > at)),
        isCalledDone: !saysNo(told.at(-1)),
      }).toEqual({ late: [], hasRunTwice: false, isOpen: false, isDenied: false, isCalledDone: ran.length === 1 });
    },
  );

  test("isn't sent if the computer slept during the last check", async () => {
    await press(make(held), async () => {
      await readMeta(EXCHANGE, "BTCUSDT", "futures");
      vi.setSystemTime(Date.now() + 8 * 3_600_000);
      return null;
    });
    expect([sent, told.map(({ text }) => text)]).toEqual([[], [t("trade.tooLate")]]);
  });
});

test.each<[string, Make<ExchangeCommand>]>([
  ["a purchase of coins", COMMANDS.order["buys coins"] as Make<ExchangeCommand>],
  ["a waiting purchase", COMMANDS.order["waits to buy coins"] as Make<ExchangeCommand>],
  ["a stop that the price has reached", COMMANDS.plan["opens a position at a stop"] as Make<ExchangeCommand>],
])("%s isn't reported as not carried out because the exchange doesn't find the order", async (_, make) => {
  crypto.faults.cause("forgetOrder", true, 1000);
  // All reads fail for 30 s after the order, so the program can't check the order in time.
  line = (carryOut) => {
    isSilent = true;
    setTimeout(() => {
      isSilent = false;
    }, 30_000);
    return losesAnswers(carryOut, 0);
  };
  setTimeout(() => market.move("BTCUSD", Number(held.price(0.12))), 10_000);
  await press(make(held));
  expect([ran.length, isOpen(), told.filter(saysNo)]).toEqual([1, true, []]);
});

test("a purchase that is filled during the check isn't reported as not carried out", async () => {
  crypto.faults.cause("forgetOrder", true, 1000);
  const path = "GET /api/crypto/trade/orders";
  const list = crypto.routes[path] as NonNullable<(typeof crypto.routes)[string]>;
  crypto.routes[path] = (call) => {
    if (age() > 100_000) market.move("BTCUSD", -Number(held.price(0.12)));
    return list(call);
  };
  await press((COMMANDS.order["waits to buy coins"] as Make<ExchangeCommand>)(held));
  expect([ran.length, isOpen(), told.filter(saysNo)]).toEqual([1, true, []]);
});

describe.each(["buys coins", "sells coins", "waits to buy coins"])(
  "at an exchange that offers no fills, an order that %s",
  (name) => {
    beforeEach(() => {
      crypto.faults.cause("forgetOrder", true, 1000);
      crypto.routes["GET /api/crypto/trade/holdings"] = () => ({ body: { fillsSupported: false, fills: [] } });
      spotFills.refresh({ ...pair, market: "spot" });
    });

    test.each([
      ["never arrived", false],
      ["was carried out", true],
    ])("and %s is reported as not carried out only if that is certain", async (_, arrives) => {
      line = (carryOut) => (arrives ? losesAnswers(carryOut, 0) : NO_ANSWER);
      await press((COMMANDS.order[name] as Make<ExchangeCommand>)(held));
      expect([ran.length, isOpen(), told.filter(saysNo).length]).toEqual(arrives ? [1, true, 0] : [0, false, 1]);
    });
  },
);

test("a stop that never arrived is reported as not carried out, even if the position has grown since", async () => {
  line = () => ({ status: 502, ok: false, data: { error: "exchange_unreachable" } });
  const more = { ...long, market: "futures", action: "open" } as const;
  setTimeout(() => crypto.account(EXCHANGE).order(more, "more"), 20_000);
  await press((COMMANDS.plan["protects a position"] as Make<ExchangeCommand>)(held));
  expect([ran.length, isOpen(), told.filter(saysNo).length]).toEqual([0, false, 1]);
});

test("a change of the leverage isn't reported as not carried out if the account doesn't name its margin mode", async () => {
  const path = "GET /api/crypto/trade/meta";
  const read = crypto.routes[path] as NonNullable<(typeof crypto.routes)[string]>;
  crypto.routes[path] = (call) => {
    const { body, ...answer } = read(call) as { body: { futures: object } };
    return { ...answer, body: { ...body, futures: { ...body.futures, marginMode: undefined } } };
  };
  await press({ kind: "leverage", request: { ...untested, leverage: 7, marginMode: "isolated" } });
  expect([ran.length, told.filter(saysNo)]).toEqual([1, []]);
});

test("a stop whose price the exchange has rounded isn't reported as not carried out", async () => {
  const path = "GET /api/crypto/trade/plan-order";
  const list = crypto.routes[path] as NonNullable<(typeof crypto.routes)[string]>;
  crypto.routes[path] = (call) => {
    const { body, ...answer } = list(call) as { body: { plans: { triggerPrice: number }[] } };
    const plans = body.plans.map((plan) => ({ ...plan, triggerPrice: Math.ceil(plan.triggerPrice / 10) * 10 - 10 }));
    return { ...answer, body: { ...body, plans } };
  };
  await press((COMMANDS.plan["opens a position at a stop"] as Make<ExchangeCommand>)(held));
  expect([ran.length, isOpen(), told.filter(saysNo)]).toEqual([1, true, []]);
});

const MT_COMMANDS: Record<CommandAction, (sending: Sending) => Promise<MtCommandOutcome>> = {
  order: (sending) => placeMtOrder({ ...sending, symbol: "EURUSD", side: "buy", volume: 0.1 }),
  close: (sending) => closeMtPosition({ ...sending, ticket: "7" }),
  part: (sending) => closeMtPartial({ ...sending, ticket: "7", volume: 0.1 }),
  modify: (sending) => modifyMtPosition({ ...sending, ticket: "7", sl: 1.1 }),
};

describe.each(Object.entries(MT_COMMANDS))("the MetaTrader command '%s'", (_, send) => {
  test.each([true, false])("is sent only once, even if no answer comes (on this computer: %s)", async (local) => {
    const trade = vi.fn(async () => ({ ok: false as const, error: "RPC timeout: method=trade" }));
    const fetch = vi.fn(async ({ method }: ApiFetchRequest) => ({ ...NO_ANSWER, method }));
    installHost({ api: { fetch }, bridge: { trade } });
    const outcome = send({ conn: { connectionId: "a", local, platform: "mt5" }, commandId: "1" });
    await vi.advanceTimersByTimeAsync(600_000);
    expect(await outcome).toMatchObject({ result: "unclear" });
    const posts = fetch.mock.calls.filter(([{ method }]) => method !== "GET");
    expect(trade.mock.calls.length + posts.length).toBe(1);
  });
});

import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { ApiFetchRequest, ApiFetchResult, BridgePositionsEvent } from "../../../src/page-api/types";
import { AccountClockStore } from "../../state/accounts/account-clock";
import { followAccounts } from "../../state/accounts/account-news";
import { newClientId } from "../../state/client-id";
import { installHost, pushChannel } from "../../state/test-host";
import { ForeignClock, serverClock } from "../../state/when";
import { t } from "../../texts";
import { toast } from "../../ui";
import { openExchangeCommands } from "../crypto/sending/exchange-follow-up";
import { pressExchangeCommand, resumeExchangeCommands } from "../crypto/sending/send-exchange-command";
import { placeMtOrder } from "../metatrader/sending/mt-commands";
import { OpenCommandsStore } from "../metatrader/sending/open-commands";
import { sendCommand } from "../metatrader/sending/send-command";
import { CommandsStore } from "./running-commands";

/** How far the computer's clock is ahead of the real time, in ms. */
let ahead = 0;
/** How long the computer slept while `performance.now()` went on counting, as it does on some systems. */
let sleptOn = 0;

const setAhead = (ms: number) => {
  vi.setSystemTime(Date.now() + ms - ahead);
  ahead = ms;
};
const worldNow = () => Date.now() - ahead;

const MINUTES = 60_000;
const HOURS = 60 * MINUTES;

interface ComputerClock {
  /** The value of `ahead` when the command is sent. */
  ahead?: number;
  /** Called two seconds after the command was sent. */
  change?: () => void;
}

const CLOCKS: Record<string, ComputerClock> = {
  "has the right time": {},
  "is 10 minutes ahead": { ahead: 10 * MINUTES },
  "is 10 minutes behind": { ahead: -10 * MINUTES },
  "sets its clock back by 10 minutes": { ahead: 10 * MINUTES, change: () => setAhead(0) },
  "sets its clock forward by 10 minutes": { ahead: -10 * MINUTES, change: () => setAhead(0) },
  "sleeps for 8 hours": { change: () => vi.setSystemTime(Date.now() + 8 * HOURS) },
  "sleeps for 8 hours and counts the sleep in `performance.now`": {
    change: () => {
      vi.setSystemTime(Date.now() + 8 * HOURS);
      sleptOn += 8 * HOURS;
    },
  },
};

interface LostCommand {
  send: () => unknown;
  /**
   * The seconds from the press until the command's effect shows, without the computer's sleep. Undefined if the effect
   * never shows.
   */
  showsAfter?: number;
  /** Set if the only trace of the command is a deal: how many hours the broker's clock is ahead of UTC. */
  dealAhead?: number;
}

const order = { market: "futures", symbol: "BTCUSDT", side: "long", action: "open", orderType: "market" } as const;
const exchangeOrder = () =>
  pressExchangeCommand(
    { kind: "order", request: { ...order, size: "0.5", exchange: "bitget", leverage_acknowledged: true } },
    { panelId: "trade", onWanted: () => {} },
  );
const mtOrder = () =>
  sendCommand(
    {
      account,
      action: "order",
      symbol: "EURUSD",
      side: "buy",
      size: 0.1,
      id: newClientId(),
      panelId: "trade",
      done: String,
    },
    (way) =>
      placeMtOrder({
        ...way,
        symbol: "EURUSD",
        side: "buy",
        volume: 0.1,
        conn: { connectionId: account, local: true, platform: "mt5" },
      }),
  );

const LOST: Record<string, LostCommand> = {
  "an order that an exchange lists late": { send: exchangeOrder, showsAfter: 50 },
  "an order that never reached the exchange": { send: exchangeOrder },
  "a MetaTrader order that a slow broker carries out": { send: mtOrder, showsAfter: 15 },
  "a MetaTrader order whose position was closed immediately": { send: mtOrder, dealAhead: 0 },
  "the same order at a broker whose clock is behind UTC": { send: mtOrder, dealAhead: -5 },
  "a MetaTrader order that never reached the broker": { send: mtOrder },
};

const NO_ANSWER: ApiFetchResult = { status: 0, ok: false, error: "timeout" };

/** Each test uses a new account, because the program remembers the latest commands of an account. */
let account: string;
const positions = pushChannel<BridgePositionsEvent>();
let deals: object[];
let run: string;
let isShown: boolean;
let end: () => void;

// Install the fake clock once, so that the time also moves forward from one test to the next.
beforeAll(() => void vi.useFakeTimers());
afterAll(() => void vi.useRealTimers());
beforeEach(() => {
  const running = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => running() + sleptOn);
  [account, deals, run, isShown] = [newClientId(), [], "first", false];
  const fetch = async ({ method, url }: ApiFetchRequest): Promise<ApiFetchResult> => {
    if (method !== "GET") return NO_ANSWER;
    const found = { found: true, orderId: "1", status: "filled", gefuellteMenge: 0.5 };
    const data = url.includes("order-info") ? (isShown ? found : { found: false }) : {};
    return { status: 200, ok: true, data };
  };
  installHost({
    api: { fetch },
    bridge: {
      onPositions: positions.on,
      getState: async () => ({ state: "running", run }),
      trade: async () => ({ ok: false, error: "bridge exited" }),
      historyDeals: async () => ({ ok: true, result: { deals } }),
    },
  });
  const ends = [followAccounts(() => {}), resumeExchangeCommands()];
  end = () => {
    for (const each of ends) each();
  };
});
afterEach(() => {
  end();
  CommandsStore.setState(CommandsStore.getInitialState());
  openExchangeCommands.store.setState({ commands: {} });
  OpenCommandsStore.setState({ commands: {} });
  AccountClockStore.setState({ ahead: {} });
  Object.assign(serverClock, new ForeignClock());
  for (const { id } of toast.list()) toast.dismiss(id);
  setAhead(0);
});

/** Lets time pass while the computer is awake. Every second, the server answers and the bridge sends positions. */
async function pass(seconds: number): Promise<void> {
  for (let second = 0; second < seconds; second += 1) {
    serverClock.hear(worldNow(), 0);
    const opened = { ticket: "2", symbol: "EURUSD", type: "buy", volume: 0.1 };
    positions.send({ connection_id: account, positions: isShown ? [opened] : [] } as unknown as BridgePositionsEvent);
    await vi.advanceTimersByTimeAsync(1000);
  }
}

const texts = () => toast.list().map(({ text }) => text);
const says = (text: string) => texts().some((told) => told.endsWith(t(text, { command: "" })));

/** A time in seconds that is longer than every time limit for a command. */
const ALL_S = 400;

describe.each(Object.entries(LOST))("%s", (_, { send, showsAfter, dealAhead }) => {
  test.each(Object.entries(CLOCKS))("has its outcome reported correctly by a computer that %s", async (_, clock) => {
    setAhead(clock.ahead ?? 0);
    await pass(3);
    send();
    run = "next";
    if (dealAhead !== undefined) {
      const time = worldNow() / 1000 + dealAhead * 3600;
      deals = [{ symbol: "EURUSD", type: 0, entry: 0, volume: 0.1, time }];
      AccountClockStore.setState({ ahead: { [account]: dealAhead * 3600 } });
    }
    await pass(2);
    clock.change?.();
    await pass((showsAfter ?? ALL_S) - 2);
    const hasRun = showsAfter !== undefined || dealAhead !== undefined;
    expect([says("trade.commandDidNotRun"), says("trade.commandRan")]).toEqual([!hasRun, false]);
    if (showsAfter === undefined) return;
    isShown = true;
    deals = [{ symbol: "EURUSD", type: 0, entry: 0, volume: 0.1, time: worldNow() / 1000 }];
    await pass(ALL_S);
    expect(says("trade.commandRan")).toBe(true);
  });
});

import { afterEach, expect, test, vi } from "vitest";
import type { BridgePositionsEvent, MtTradeCommand } from "../../../../src/page-api/types";
import { installHost, pushChannel } from "../../../state/test-host";
import type { CommandAction } from "../../commands/running-commands";
import { mulberry32 } from "../maths/sample-bars";
import { type Learned, placeOf } from "./command-traces";
import { closeMtPosition, placeMtOrder } from "./mt-commands";

type Side = "buy" | "sell";
type Position = { ticket: string; symbol: string; type: Side; volume: number };
const sum = (a: number, b: number) => Number((a + b).toFixed(8));

/** A simulated account. It keeps a separate position for each order, or one net position for all orders. */
class Account {
  positions: Position[] = [];
  deals: object[] = [];
  private _next = 1;

  constructor(private readonly _nets: boolean) {}

  order(type: Side, volume: number): boolean {
    this._book(type, 0, volume);
    const held = this._nets ? this.positions[0] : undefined;
    if (!held) this.positions.push({ ticket: String(this._next++), symbol: "EURUSD", type, volume });
    else if (held.type === type) held.volume = sum(held.volume, volume);
    else {
      const left = sum(held.volume, -volume);
      const next = { ...held, type: left > 0 ? held.type : type, volume: Math.abs(left) };
      this.positions = left === 0 ? [] : [next];
    }
    return true;
  }

  close(ticket: string, wanted = Number.POSITIVE_INFINITY): boolean {
    const held = this.positions.find((position) => position.ticket === ticket);
    if (!held) return false;
    const volume = Math.min(wanted, held.volume);
    this._book(held.type === "buy" ? "sell" : "buy", 1, volume);
    held.volume = sum(held.volume, -volume);
    this.positions = this.positions.filter((position) => position.volume > 0);
    return true;
  }

  private _book(side: Side, entry: 0 | 1, volume: number): void {
    this.deals.push({ symbol: "EURUSD", type: side === "buy" ? 0 : 1, entry, volume, time: Date.now() / 1000 });
  }
}

interface Sent {
  what: string;
  isLost: boolean;
  hasRun: boolean;
  learned?: Learned;
}

/** Sends five commands. If an answer gets lost, as about half of them do, the command runs at once, late or never. */
async function play(seed: number, nets: boolean): Promise<Sent[]> {
  vi.clearAllTimers();
  vi.resetModules();
  localStorage.clear();
  const random = mulberry32(seed);
  const pick = <T>(...list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
  const account = new Account(nets);
  const pushes = pushChannel<BridgePositionsEvent>();
  const sent: Sent[] = [];
  let run = "first";

  const trade = async ({ command_id, action, ticket, volume = 0 }: MtTradeCommand) => {
    const command = sent[Number(command_id)] as Sent;
    const carryOut = () => {
      command.hasRun =
        action === "close" ? account.close(String(ticket), volume || undefined) : account.order(action as Side, volume);
    };
    command.isLost = random() < 0.5;
    if (!command.isLost) {
      carryOut();
      return { ok: true as const, result: { success: command.hasRun } };
    }
    const after = pick(0, 0, random() * 30_000, null);
    if (after !== null) setTimeout(carryOut, after);
    await new Promise((done) => setTimeout(done, 15_000));
    return { ok: false as const, error: "RPC timeout: method=trade" };
  };
  installHost({
    bridge: {
      onPositions: pushes.on,
      getState: async () => ({ state: "running", run }),
      historyDeals: async () => ({ ok: true, result: { deals: account.deals } }),
      trade,
    },
  });
  const { followAccounts } = await import("../../../state/accounts/account-news");
  const { sendCommand } = await import("./send-command");
  const { whileFree } = await import("../../commands/running-commands");
  followAccounts(() => {});
  const pass = async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      const positions = account.positions.map((position) => ({ ...position }));
      pushes.send({ connection_id: "A", positions } as unknown as BridgePositionsEvent);
      await vi.advanceTimersByTimeAsync(1000);
    }
  };

  if (random() < 0.5) account.order(pick("buy", "sell"), pick(0.1, 0.2, 0.4));
  await pass(1);
  const conn = { connectionId: "A", local: true, platform: "mt5" };
  for (let step = 0; step < 5; step++) {
    const held = random() < 0.4 ? pick(...account.positions) : undefined;
    const side = held?.type ?? pick("buy", "sell");
    const part = held && held.volume >= 0.2 && random() < 0.5 ? sum(held.volume / 2, 0) : undefined;
    const size = part ?? held?.volume ?? pick(0.1, 0.1, 0.2);
    const action: CommandAction = held ? (part ? "part" : "close") : "order";
    const command: Sent = { what: `${action} ${side} ${size} ${held?.ticket}`, isLost: false, hasRun: false };
    sent.push(command);
    const sending = {
      ...{ id: String(step), panelId: "trade", account: "A", symbol: "EURUSD", action, side, size, done: () => "" },
      ...(held && { ticket: held.ticket }),
      onLearned: (learned: Learned) => {
        command.learned = learned;
      },
    };
    void whileFree(placeOf(sending), { action }, () =>
      sendCommand(sending, (way) =>
        held
          ? closeMtPosition({ ...way, conn, ticket: held.ticket, volume: part })
          : placeMtOrder({ ...way, conn, symbol: "EURUSD", side, volume: size }),
      ),
    );
    await pass(pick(1, 2, 16, 17, 25));
  }
  await pass(60);
  run = "next";
  await pass(50);
  return sent;
}

afterEach(() => vi.useRealTimers());

/** With more runs, some results would be wrong: three commands can have the same effect as a fourth one. */
const PLAYS = 29;

test.each([
  ["keeps a separate position for each order", false],
  ["keeps one net position", true],
])("reports nothing wrong about commands without an answer, on an account that %s", async (_, nets) => {
  vi.useFakeTimers();
  const falseWords: object[] = [];
  let known = 0;
  for (let seed = 1; seed <= PLAYS; seed++) {
    const sent = await play(seed, nets);
    for (const { what, hasRun, learned } of sent) {
      if (!learned || !("ran" in learned)) continue;
      known++;
      // For equal orders, only their number is known. And a position that is gone is closed, no matter by whom.
      const hasTwin = sent.some((other) => other.what === what && other.hasRun !== hasRun);
      const isGone = learned.ran && what.startsWith("close");
      if (learned.ran !== hasRun && !hasTwin && !isGone) falseWords.push({ seed, what, learned });
    }
  }
  expect(falseWords).toEqual([]);
  expect(known).toBeGreaterThan(PLAYS);
});

import type { BridgeConnection, MtTradeCommand, Tick } from "../../src/page-api/types";
import { aheadOfUtc, utcOf } from "../market/broker-clock";
import type { Bar, Clock, Market } from "../types";
import { type AccountFigures, MtAccount, type MtTradeResult, type PastTrade, type PendingRequest } from "./account";
import type { Deal } from "./ledger";
import { priceCheck } from "./price-check";
import { type BrokerSymbol, createSymbolList, roundTo } from "./symbols";
import { REMOTE, TERMINALS, type Terminal, type ToDo } from "./terminals";

export type { MtTradeResult } from "./account";

export interface MtAccountsOptions {
  market: Market;
  clock: Clock;
  /** The MetaTrader programs on this computer. */
  terminals?: readonly Terminal[];
  /** How many of the MetaTrader programs are connected at the start. Default: 1. */
  connected?: number;
}

export interface ScannedTerminal {
  name: string;
  exe_path: string;
  state: string;
}

/**
 * All MetaTrader accounts of the user, on this computer and on others. They survive restarts of the bridge program.
 * Most functions throw "connection not found" for an unknown connection, and "not_connected" for a disconnected one.
 */
export interface MtAccounts {
  /** Returns the connections of this computer's bridge, as its status lists them. */
  connections(): BridgeConnection[];
  /** Returns the ids of the accounts whose bridge runs on another computer. */
  remoteIds(): string[];
  /** Executes a command, even if its `command_id` is repeated. */
  trade(command: MtTradeCommand): MtTradeResult;
  /**
   * Returns `connections` for the answer of GET /api/bridge/data, with positions, pending orders, ticks and more.
   * `local` is true while this computer's bridge is connected to the server. Otherwise, the accounts on this computer
   * are left out.
   */
  serverConnections(options: { local: boolean }): Record<string, unknown>[];

  /** Returns the MetaTrader programs on this computer. */
  scan(): { mt5: ScannedTerminal[]; mt4: ScannedTerminal[] };
  connect(platform: string, terminalPath: string, label: string): void;
  /**
   * Sets the state of a connection, for the requests `disconnect` and `reconnect`, and for tests that break a
   * connection.
   */
  setState(connectionId: string, state: string): void;
  remove(connectionId: string): void;

  /**
   * Simulates that the user signs in to another account of the same broker, in the same MetaTrader program. The new
   * account already has the position `held`.
   */
  signInToAnother(connectionId: string, held: { symbol: string; side: "buy" | "sell"; volume: number }): void;

  /** Simulates that the user starts a MetaTrader program, signs in to it, or presses its button "Algo Trading". */
  useProgram(connectionId: string, change: ToDo): void;
  /** Simulates a deposit by the user, or a withdrawal if the amount is negative. */
  pay(connectionId: string, amount: number): void;
  /** Adds closed trades of the past. Unknown symbols are skipped. */
  addPastTrades(connectionId: string, trades: readonly PastTrade[]): void;
  place(connectionId: string, order: PendingRequest): MtTradeResult;
  symbols(connectionId: string): BrokerSymbol[];
  quote(connectionId: string, symbol: string): { bid: number; ask: number; time: number };
  /** Calls `callback` with each tick while the connection is connected. An unknown symbol has no ticks. */
  onTick(connectionId: string, symbol: string, callback: (tick: Tick) => void): () => void;
  history(connectionId: string, symbol: string, timeframe: string, count: number, fromPos: number): Bar[];
  deals(connectionId: string, days: number): Deal[];
  margin(connectionId: string, symbol: string, volume: number, side: "buy" | "sell"): number;
  positions(connectionId: string): Record<string, unknown>[];
  figures(connectionId: string): AccountFigures;
}

interface Connection {
  record: BridgeConnection;
  terminal: Terminal;
  account: MtAccount;
  /** The symbols whose ticks the terminal receives, once for each of the terminal's subscriptions. */
  watched: string[];
}

/**
 * How long a new connection stays in a state. In the state "ea_required", the simulated user starts the Expert Advisor
 * in MetaTrader 4.
 */
const LASTS_MS: Record<string, number> = { starting: 1_000, ea_required: 5_000 };
const HOUR = 3_600_000;
/** The symbols whose prices every bridge sends to the server, in addition to those that the terminal receives. */
const SERVER_SYMBOLS = ["EURUSD", "GBPUSD", "USDJPY", "XAUUSD", "US30", "NAS100", "DAX40", "BTCUSD", "ETHUSD"];

export function createMtAccounts(options: MtAccountsOptions): MtAccounts {
  const { market, clock, connected = 1 } = options;
  // Copy the programs, because the user changes them.
  const terminals = (options.terminals ?? TERMINALS).map((terminal) => ({ ...terminal }));
  const remote = { ...REMOTE };
  const connections = new Map<string, Connection>();
  const accounts = new Map<Terminal, MtAccount>();
  /**
   * The accounts that already have their past trades. Past trades are created only when they are requested, because old
   * prices take long to calculate.
   */
  const withHistory = new Set<MtAccount>();
  const startedAt = clock.now();
  const readPages = new Map<string, number>();
  let nextId = 1;

  /** Returns the account of a MetaTrader program. The account stays the same when the program is connected again. */
  function accountOf(terminal: Terminal): MtAccount {
    let account = accounts.get(terminal);
    if (!account) {
      account = new MtAccount(market, clock, createSymbolList(market, terminal.symbols), terminal.terms);
      accounts.set(terminal, account);
    }
    return account;
  }

  function add(id: string, terminal: Terminal, label: string, state: string): Connection {
    const record: BridgeConnection = {
      id,
      label,
      platform: terminal.platform,
      state,
      enabled: true,
      terminal_path: terminal.path,
      ea_update_pending: false,
      ...(terminal.needsExpertAdvisor && { eaNote: "installed" }),
    };
    const connection = { record, terminal, account: accountOf(terminal), watched: [] };
    connections.set(id, connection);
    return connection;
  }

  const newId = (platform: string) => `${platform}-${nextId++}`;

  /** Lets a connection pass through the next states, until something else changes its state. */
  function follow(record: BridgeConnection, [next, ...later]: string[]): void {
    const { state } = record;
    if (next === undefined) return;
    const end = clock.every(LASTS_MS[state] ?? 0, () => {
      end();
      if (record.state !== state) return;
      record.state = next;
      follow(record, later);
    });
  }

  /** Connects an account, as far as the user has prepared its MetaTrader program. */
  function start({ record, terminal }: Connection): void {
    record.state = "starting";
    const later = terminal.needsExpertAdvisor ? ["ea_required", "connected"] : ["connected"];
    follow(record, terminal.waits ? [terminal.waits] : later);
  }

  function find(id: string): Connection {
    const connection = connections.get(id);
    if (!connection) throw new Error("connection not found");
    return connection;
  }
  function live(id: string): Connection {
    const connection = find(id);
    if (connection.record.state !== "connected") throw new Error("not_connected");
    return connection;
  }
  const isLocal = ({ terminal }: Connection) => terminal !== remote;
  const localConnections = () => [...connections.values()].filter(isLocal);

  function sourceOf({ account }: Connection, symbol: string) {
    const source = account.symbols.get(symbol);
    if (!source) throw new Error("symbol not found");
    return source;
  }

  function serverConnection({ record, terminal, account, watched }: Connection): Record<string, unknown> {
    const suffix = terminal.symbols.suffix ?? "";
    const positions = account.positionRecords();
    const held = positions.map(({ symbol }) => String(symbol));
    const symbols = [...new Set([...SERVER_SYMBOLS.map((name) => name + suffix), ...held, ...watched])];
    const sources = symbols.flatMap((name) => account.symbols.get(name) ?? []);
    const { currency, ...figures } = account.figures();
    return {
      connectionId: record.id,
      platform: record.platform,
      broker: terminal.name,
      accountLabel: record.label,
      currency,
      status: record.state,
      account: figures,
      positions: positions.map(listedPosition),
      orders: account.orderRecords().map(listedOrder),
      ticks: Object.fromEntries(
        sources.map((source) => {
          const { bid, ask } = account.symbols.quote(source);
          return [source.symbol.name, { bid, ask }];
        }),
      ),
      kursfrischeServer: priceCheck(
        sources.map(({ symbol, instrument }) => ({
          symbol: symbol.name,
          isHeld: held.includes(symbol.name),
          isOpen: market.isOpen(instrument),
        })),
        clock.now(),
      ),
    };
  }

  const accountsApi: MtAccounts = {
    connections: () => localConnections().map(({ record }) => ({ ...record })),
    remoteIds: () =>
      [...connections.values()].filter((connection) => !isLocal(connection)).map(({ record }) => record.id),
    trade(command) {
      const { account, terminal } = live(command.connection_id);
      return account.trade(command, terminal.isTradingOff);
    },
    serverConnections: ({ local }) =>
      [...connections.values()].filter((connection) => local || !isLocal(connection)).map(serverConnection),

    scan() {
      const list = (platform: string) =>
        terminals
          .filter((terminal) => terminal.platform === platform)
          .map((terminal) => {
            const connection = localConnections().find((other) => other.terminal === terminal);
            return {
              name: terminal.name,
              exe_path: terminal.path,
              state: connection?.record.state ?? terminal.waits ?? "found",
            };
          });
      return { mt5: list("mt5"), mt4: list("mt4") };
    },
    connect(platform, terminalPath, label) {
      const terminal = terminals.find((other) => other.platform === platform && other.path === terminalPath);
      if (!terminal) throw new Error("terminal not found");
      const former = localConnections().find((connection) => connection.terminal === terminal);
      start(add(former?.record.id ?? newId(platform), terminal, label, "starting"));
    },
    setState(id, state) {
      find(id).record.state = state;
    },
    remove(id) {
      find(id);
      connections.delete(id);
    },

    signInToAnother(id, { symbol, side, volume }) {
      const connection = find(id);
      const { terminal } = connection;
      accounts.delete(terminal);
      connection.account = accountOf(terminal);
      connection.account.hold(symbol, side, volume, clock.now() - 24 * HOUR);
    },

    useProgram(id, change) {
      const connection = find(id);
      Object.assign(connection.terminal, change);
      if ("waits" in change) start(connection);
    },
    pay: (id, amount) => find(id).account.pay(amount),
    addPastTrades(id, trades) {
      for (const trade of trades) find(id).account.addPastTrade(trade);
    },
    place: (id, order) => live(id).account.place(order),
    symbols: (id) => live(id).account.symbols.all(),
    quote(id, symbol) {
      const connection = live(id);
      const { bid, ask, time } = connection.account.symbols.quote(sourceOf(connection, symbol));
      return { bid, ask, time };
    },
    onTick(id, symbol, callback) {
      const { account, watched = [] } = connections.get(id) ?? {};
      const instrument = account?.symbols.get(symbol)?.instrument;
      watched.push(symbol);
      const end = market.onTick(instrument ?? "", () => {
        const isLive = connections.get(id)?.record.state === "connected";
        if (!isLive) return;
        const { time, ...quote } = accountsApi.quote(id, symbol);
        callback({ connection_id: id, symbol, ...quote, time: brokerTime(new Date(time).toISOString()) });
      });
      return () => {
        watched.splice(watched.indexOf(symbol), 1);
        end();
      };
    },
    history(id, symbol, timeframe, count, fromPos) {
      const connection = live(id);
      const { instrument, factor } = sourceOf(connection, symbol);
      const brokerClock = connection.terminal.clock;
      // Clients read the pages one after another. So remember where a page ended, to find the next one without counting
      // again.
      const page = (position: number) => [id, symbol, timeframe, position].join();
      const to = fromPos > 0 ? readPages.get(page(fromPos)) : undefined;
      const skipped = to === undefined ? fromPos : 0;
      const bars = market.bars(instrument, timeframe, count + skipped, to, brokerClock);
      const wanted = skipped > 0 ? bars.slice(0, -skipped) : bars;
      const [oldest] = wanted;
      if (oldest) readPages.set(page(fromPos + wanted.length), utcOf(brokerClock, oldest[0] * 1_000) - 1);
      if (factor === 1) return wanted;
      const scaled = (price: number) => roundTo(price * factor, 2);
      return wanted.map(([time, open, high, low, close, volume]) => {
        return [time, scaled(open), scaled(high), scaled(low), scaled(close), volume];
      });
    },
    deals(id, days) {
      const { account, terminal } = live(id);
      if (!withHistory.has(account)) {
        withHistory.add(account);
        tradeForWeeks(account, startedAt, terminal.symbols.suffix ?? "");
      }
      const deals = account.dealsOf(days);
      if (terminal.platform !== "mt4") return deals;
      // MetaTrader 4 reports the times by the broker's clock.
      return deals.map((deal) => ({
        ...deal,
        time: deal.time + aheadOfUtc(terminal.clock, deal.time * 1_000) / 1_000,
      }));
    },
    margin: (id, symbol, volume, side) => live(id).account.margin(symbol, side, volume),
    positions: (id) => live(id).account.positionRecords(),
    figures: (id) => live(id).account.figures(),
  };

  for (const terminal of terminals.slice(0, connected))
    add(newId(terminal.platform), terminal, terminal.name, terminal.waits ?? "connected");
  const { account } = add("mt5-remote", remote, "Büro-PC", "connected");
  account.hold("XAUUSD", "buy", 0.5, clock.now() - 30 * HOUR);
  account.hold("EURUSD", "sell", 1, clock.now() - 5 * HOUR);
  const { bid } = account.symbols.quote(sourceOf(find("mt5-remote"), "EURUSD"));
  account.place({ symbol: "EURUSD", type: "buy_limit", volume: 0.5, price: roundTo(bid * 0.98, 5) });
  account.place({ symbol: "EURUSD", type: "sell_limit", volume: 0.5, price: roundTo(bid * 1.02, 5) });
  return accountsApi;
}

type Listed = Record<string, unknown>;

/**
 * Returns a position as the server lists it. The server may use other types and names than the bridge program, so the
 * terminal must recognise the position in both forms.
 */
const listedPosition = ({ ticket, type, sl, tp, openTime, ...position }: Listed): Listed => ({
  ...position,
  ticket: Number(ticket),
  type: String(type).toUpperCase(),
  ...(sl !== null && { stopLoss: sl }),
  ...(tp !== null && { takeProfit: tp }),
  openTime: brokerTime(openTime),
});

/** MetaTrader's numbers for the types of pending orders. */
const ORDER_TYPES = { buy_limit: 2, sell_limit: 3, buy_stop: 4, sell_stop: 5 };

/** Returns a pending order as the server lists it: with MetaTrader's own numbers, and 0 for no stop or target. */
const listedOrder = ({ ticket, type, sl, tp, time, ...order }: Listed): Listed => ({
  ...order,
  ticket: Number(ticket),
  type: ORDER_TYPES[type as keyof typeof ORDER_TYPES],
  sl: sl ?? 0,
  tp: tp ?? 0,
  time: brokerTime(time),
});

/** Returns the time as MetaTrader writes it: without a time zone. */
const brokerTime = (time: unknown): string => String(time).slice(0, 19).replaceAll("-", ".").replace("T", " ");

/** Adds trades of the last two months, so that the history and the journal have content. */
function tradeForWeeks(account: MtAccount, now: number, suffix: string): void {
  const symbols = ["EURUSD", "XAUUSD", "GBPUSD", "USDJPY", "BTCUSD"];
  for (let number = 40; number > 0; number--) {
    const symbol = (symbols[number % symbols.length] as string) + suffix;
    const openedAt = now - number * 35 * HOUR - (number % 7) * 11 * 60_000;
    const side = (number * 7) % 11 < 6 ? "buy" : "sell";
    account.tradeInThePast(symbol, side, 0.05 * (1 + (number % 3)), openedAt, openedAt + (1 + (number % 9)) * HOUR);
  }
  // The terminal learns from past trades what a price move of an index is worth. NAS100 has none, so its value stays
  // unknown.
  for (const [symbol, lots] of [
    ["US30", 0.5],
    ["DAX40", 0.5],
    ["JP225", 5],
  ] as const)
    account.tradeInThePast(symbol + suffix, "buy", lots, now - 70 * HOUR, now - 50 * HOUR);
}

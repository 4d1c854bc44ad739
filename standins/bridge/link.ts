import { randomUUID } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { BridgeStatusSnapshot } from "../../src/page-api/types";
import type { Lateness } from "../lateness";
import { listenOnLoopback } from "../loopback";
import type { MtAccounts } from "./accounts";
import { answerRequest } from "./requests";

export interface BridgeLinkOptions {
  accounts: MtAccounts;
  late: Lateness;
  /** Returns true if the server accepts this bridge key. Default: all keys are accepted. */
  acceptsKey?: (key: string) => boolean;
}

/**
 * How the bridge fails. Tests can change the faults at any time, but `neverReady`, `readyOnlyOnStdout` and
 * `exitAfterMs` affect only programs that start afterwards.
 */
export interface BridgeFaults {
  /** True if the program starts, but never answers. */
  neverReady: boolean;
  /** True if the program doesn't log that it is ready, so only its first answer shows this. */
  readyOnlyOnStdout: boolean;
  /** Every program exits this long after its start. */
  exitAfterMs: number | null;
  /** True if the program keeps running after a shutdown request, and after its input was closed. */
  ignoreShutdown: boolean;
  splitLines: boolean;
  /** True if the next answer is longer than the protocol allows. Resets itself after that answer. */
  oversizedAnswer: boolean;
  numericIds: boolean;
  /** Requests with this method are neither executed nor answered. */
  silentMethod: string | null;
  /** Requests with this method are executed, but their answers get lost. */
  loseAnswerOf: string | null;
  /** True if the answer to `set_bridge_key` and a log line contain the key. */
  leakKey: boolean;
  /** True if the bridge can't connect to the server. */
  serverUnreachable: boolean;
}

export interface BridgeProgramProcess {
  pid: number;
  /** The key from the request `set_bridge_key`. Null until this request comes. */
  key: string | null;
  kill(): void;
  /** Makes the process hang. Resolves when it has stopped reading and writing, with a function that ends the hang. */
  hang(): Promise<() => void>;
}

export interface BridgeLink {
  /** The port for `KESTROVA_BRIDGE_WORLD_PORT`, where bridge programs connect. */
  port: number;
  /** The bridge processes that are running now. */
  readonly programs: readonly BridgeProgramProcess[];
  /** The largest number of bridge processes that were running at the same time. */
  readonly mostAtOnce: number;
  faults: BridgeFaults;
  /** All keys that bridges have received. Tests check that none of them appears in places such as the log. */
  readonly keys: readonly string[];
  /** Returns true if a bridge with an accepted key is connected to the server. */
  isServerConnected(): boolean;
  stop(): Promise<void>;
}

/** A message from a bridge program to the simulated world. */
export interface ProgramMessage {
  /** The process id. Only the first message contains it. */
  pid?: number;
  request?: { id: unknown; method: string; params: Record<string, unknown> };
  /** Confirms that the program hangs. The program sends nothing more until the hang ends. */
  hangs?: true;
  /** The symbols whose ticks the program wants, by connection. Replaces the previous symbols. */
  watch?: Record<string, string[]>;
}
/** A message from the simulated world to a bridge program. */
export interface WorldMessage {
  /** The current faults. The first message and each answer contain them. */
  faults?: BridgeFaults;
  message?: { id?: unknown; method?: string; [more: string]: unknown };
  /** A text that the program writes to its standard error. */
  log?: string;
  /** The path of a file. The program hangs until this file is deleted. */
  hangWhile?: string;
  /** True if the program should exit after writing all answers. */
  end?: boolean;
}

const PUSH_MS = 500;

export async function serveBridges(options: BridgeLinkOptions): Promise<BridgeLink> {
  const programs: BridgeProgramProcess[] = [];
  const keys: string[] = [];
  let mostAtOnce = 0;
  const faults: BridgeFaults = {
    neverReady: false,
    readyOnlyOnStdout: false,
    exitAfterMs: null,
    ignoreShutdown: false,
    splitLines: false,
    oversizedAnswer: false,
    numericIds: false,
    silentMethod: null,
    loseAnswerOf: null,
    leakKey: false,
    serverUnreachable: false,
  };
  const isConnected = ({ key }: BridgeProgramProcess) =>
    key !== null && !faults.serverUnreachable && (options.acceptsKey?.(key) ?? true);

  const server = createServer((socket) => {
    const onStart = () => {
      mostAtOnce = Math.max(mostAtOnce, programs.length);
    };
    serveProgram(socket, { ...options, programs, keys, faults, isConnected, onStart });
  });
  const { port, close } = await listenOnLoopback(server);
  return {
    port,
    programs,
    get mostAtOnce() {
      return mostAtOnce;
    },
    keys,
    faults,
    isServerConnected: () => programs.some(isConnected),
    stop: close,
  };
}

interface ProgramContext extends BridgeLinkOptions {
  programs: BridgeProgramProcess[];
  keys: string[];
  faults: BridgeFaults;
  isConnected: (program: BridgeProgramProcess) => boolean;
  onStart: () => void;
}

/**
 * Returns a position as the bridge program pushes it: 0 means that there is no stop or target. The profits at the stop
 * and target are missing, because only the server is sure to send them.
 */
const pushedPosition = ({ slProfit: _, tpProfit: __, sl, tp, ...position }: Record<string, unknown>) => ({
  ...position,
  sl: sl ?? 0,
  tp: tp ?? 0,
});

/** Serves one bridge process from its first message until it ends. */
function serveProgram(socket: Socket, context: ProgramContext): void {
  const { accounts, late, programs, faults } = context;
  let onHang = () => {};
  const program: BridgeProgramProcess = {
    pid: 0,
    key: null,
    kill: () => process.kill(program.pid, "SIGKILL"),
    async hang() {
      const file = join(tmpdir(), `bridge-hangs-${randomUUID()}`);
      writeFileSync(file, "");
      const hangs = new Promise<void>((resolve) => {
        onHang = resolve;
      });
      send({ hangWhile: file });
      await hangs;
      return () => rmSync(file, { force: true });
    },
  };
  const send = (message: WorldMessage) => socket.write(`${JSON.stringify(message)}\n`);
  const notify = (method: string, params: unknown) => send({ message: { method, params } });

  let lastStatus = "";
  /** The last pushed figures of each account. They are pushed only when they change. */
  const lastFigures = new Map<string, string>();
  const status = (): BridgeStatusSnapshot => ({
    bridge: { state: "running" },
    server: { state: context.isConnected(program) ? "connected" : "disconnected" },
    connections: accounts.connections(),
  });
  function pushStatus(): void {
    const snapshot = status();
    const text = JSON.stringify(snapshot);
    if (text === lastStatus) return;
    lastStatus = text;
    notify("event.status_changed", snapshot);
  }
  function push(): void {
    pushStatus();
    for (const { id, state } of accounts.connections()) {
      if (state !== "connected") continue;
      const positions = late.shown(`positions ${id}`, () => accounts.positions(id).map(pushedPosition));
      // The bridge program may leave out an empty list.
      notify("event.positions", { connection_id: id, ...(positions.length > 0 && { positions }) });
      const { currency: _, ...figures } = late.shown(`figures ${id}`, () => accounts.figures(id));
      const text = JSON.stringify(figures);
      if (text !== lastFigures.get(id)) notify("event.account", { connection_id: id, ...figures });
      lastFigures.set(id, text);
    }
  }

  let watches: (() => void)[] = [];
  function watch(symbols: Record<string, string[]>): void {
    for (const end of watches) end();
    const remote = new Set(accounts.remoteIds());
    const local = Object.entries(symbols).filter(([id]) => !remote.has(id));
    watches = local.flatMap(([id, names]) =>
      names.map((symbol) => accounts.onTick(id, symbol, (tick) => late.send(() => notify("event.tick", tick)))),
    );
  }

  function answer(method: string, params: Record<string, unknown>): unknown {
    if (method === "status") return status();
    if (method === "logs") return { lines: [] };
    if (method !== "set_bridge_key") return answerRequest(accounts, method, params);
    program.key = String(params.bridge_key);
    context.keys.push(program.key);
    if (!faults.leakKey) return null;
    send({ log: `set_bridge_key ${JSON.stringify(params)}` });
    return params;
  }

  async function onRequest({ id, method, params }: NonNullable<ProgramMessage["request"]>): Promise<void> {
    if (method === "shutdown") {
      send({ faults, message: { id, result: null }, end: !faults.ignoreShutdown });
      return;
    }
    if (method === faults.silentMethod) return;
    let message: WorldMessage["message"];
    try {
      message = { id, result: answer(method, params) };
    } catch (error) {
      message = { id, error: { code: -32000, message: (error as Error).message } };
    }
    const isLost = method === faults.loseAnswerOf;
    if (method === "trade") await late.answer();
    if (!isLost) send({ faults, message });
    faults.oversizedAnswer = false;
    pushStatus();
  }

  // Use a real timer, because the bridge sends updates even while a test has stopped the world's clock.
  const pushes = setInterval(push, PUSH_MS).unref();
  const lines = createInterface({ input: socket });
  lines.on("line", (line) => {
    const message: ProgramMessage = JSON.parse(line);
    if (message.pid) {
      program.pid = message.pid;
      programs.push(program);
      context.onStart();
      send({ faults });
    }
    if (message.hangs) onHang();
    if (message.watch) watch(message.watch);
    if (message.request) void onRequest(message.request);
  });
  // A killed program breaks its connection, and `lines` emits that error too. Ignore it, because `close` follows.
  lines.on("error", () => {});
  socket.on("close", () => {
    clearInterval(pushes);
    watch({});
    if (programs.includes(program)) programs.splice(programs.indexOf(program), 1);
  });
}

import { randomUUID } from "node:crypto";
import { rmSync, writeFileSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { BridgeStatusSnapshot } from "../../src/page-api/types";
import { listenOnLoopback } from "../loopback";
import type { MtAccounts } from "./accounts";
import { answerRequest } from "./requests";

export interface BridgeLinkOptions {
  accounts: MtAccounts;
  /** Whether the maker's bridge server lets a bridge with this key in; every key when absent. */
  acceptsKey?: (key: string) => boolean;
}

/** What the bridge does wrong. All of it can be switched at any time. */
export interface BridgeFaults {
  /** The program starts, but serves nobody. Read at its start, as the next two are. */
  neverReady: boolean;
  /** No ready text on standard error: only an answer shows it. */
  readyOnlyOnStdout: boolean;
  /** Every program ends by itself this long after its start. */
  exitAfterMs: number | null;
  /** Neither the shutdown request nor the end of its input ends the program. */
  ignoreShutdown: boolean;
  splitLines: boolean;
  /** The next answer's line is longer than the protocol allows. Switches itself off. */
  oversizedAnswer: boolean;
  numericIds: boolean;
  /** Method whose requests are neither carried out nor answered. */
  silentMethod: string | null;
  /** Method that is carried out, and whose answer is lost. */
  loseAnswerOf: string | null;
  /** Answers and log lines carry the key. */
  leakKey: boolean;
  /** The bridge can't reach the maker's bridge server. */
  serverUnreachable: boolean;
}

export interface BridgeProgramProcess {
  pid: number;
  /** Handed over by `set_bridge_key`; null before. */
  key: string | null;
  serverUrl: string | null;
  kill(): void;
  /** Completes once it neither reads nor writes; the answer wakes it up. */
  hang(): Promise<() => void>;
}

export interface BridgeLink {
  /** For `KESTROVA_BRIDGE_WORLD_PORT`. */
  port: number;
  /** The living bridge processes. */
  readonly programs: readonly BridgeProgramProcess[];
  /** How many of them ever lived at the same time. */
  readonly mostAtOnce: number;
  faults: BridgeFaults;
  /** Every key that any bridge was handed, so that a test can look for them where they must not be. */
  readonly keys: readonly string[];
  /** Whether a bridge with an accepted key is connected to the maker's bridge server. */
  isServerConnected(): boolean;
  stop(): Promise<void>;
}

/** From a bridge program to the world. */
export interface ProgramMessage {
  /** The first message. */
  pid?: number;
  request?: { id: unknown; method: string; params: Record<string, unknown> };
  /** The answer to `hangWhile`, and the last word until then. */
  hangs?: true;
  /** Replaces the symbols whose ticks the program wants, by connection. */
  watch?: Record<string, string[]>;
}
/** From the world to a bridge program: what to write, and how. */
export interface WorldMessage {
  /** The first message, and each answer, carry them. */
  faults?: BridgeFaults;
  message?: { id?: unknown; method?: string; [more: string]: unknown };
  /** For standard error. */
  log?: string;
  /** The program hangs until this file is gone. */
  hangWhile?: string;
  /** The program may end. */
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

/** One bridge process, from its greeting to its end. */
function serveProgram(socket: Socket, context: ProgramContext): void {
  const { accounts, programs, faults } = context;
  let onHang = () => {};
  const program: BridgeProgramProcess = {
    pid: 0,
    key: null,
    serverUrl: null,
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
      notify("event.positions", { connection_id: id, positions: accounts.positions(id) });
      notify("event.account", { connection_id: id, ...accounts.figures(id) });
    }
  }

  let watches: (() => void)[] = [];
  function watch(symbols: Record<string, string[]>): void {
    for (const end of watches) end();
    const remote = new Set(accounts.remoteIds());
    const local = Object.entries(symbols).filter(([id]) => !remote.has(id));
    watches = local.flatMap(([id, names]) =>
      names.map((symbol) => accounts.onTick(id, symbol, (tick) => notify("event.tick", tick))),
    );
  }

  function answer(method: string, params: Record<string, unknown>): unknown {
    if (method === "status") return status();
    if (method === "logs") return { lines: [] };
    if (method !== "set_bridge_key") return answerRequest(accounts, method, params);
    program.key = String(params.bridge_key);
    program.serverUrl = String(params.server_url);
    context.keys.push(program.key);
    if (!faults.leakKey) return { ok: true };
    send({ log: `set_bridge_key ${JSON.stringify(params)}` });
    return { ok: true, ...params };
  }

  function onRequest({ id, method, params }: NonNullable<ProgramMessage["request"]>): void {
    if (method === "shutdown") {
      send({ faults, message: { id, result: { ok: true } }, end: !faults.ignoreShutdown });
      return;
    }
    if (method === faults.silentMethod) return;
    let message: WorldMessage["message"];
    try {
      message = { id, result: answer(method, params) };
    } catch (error) {
      message = { id, error: { code: -32000, message: (error as Error).message } };
    }
    if (method !== faults.loseAnswerOf) send({ faults, message });
    faults.oversizedAnswer = false;
    pushStatus();
  }

  // In real time: the bridge reports on even while a test holds the world's clock.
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
    if (message.request) onRequest(message.request);
  });
  // A killed program resets its connection, and the reader passes that on.
  lines.on("error", () => {});
  socket.on("close", () => {
    clearInterval(pushes);
    watch({});
    if (programs.includes(program)) programs.splice(programs.indexOf(program), 1);
  });
}

import { existsSync } from "node:fs";
import { connect } from "node:net";
import { createInterface } from "node:readline";
import type { TickSubscription } from "../../src/page-api/types";
import type { BridgeFaults, ProgramMessage, WorldMessage } from "./link";

/**
 * The bridge program as the host starts it: it speaks the host's protocol over its standard streams and asks the world,
 * in whose process the accounts live. Whatever a real bridge forgets when it ends, lives here.
 */
const PORT = Number(process.env.KESTROVA_BRIDGE_WORLD_PORT);
const VERSION = process.env.KESTROVA_BRIDGE_VERSION ?? "0.3.80";
const NEVER_READY = process.env.KESTROVA_BRIDGE_NEVER_READY !== undefined;
const TICKS_PER_SECOND = Number(process.env.KESTROVA_BRIDGE_TICKS_PER_SECOND ?? 0);
const TOO_LONG = 20 * 1024 * 1024;
/** As a packed program on Windows: it writes in the system's code page unless told so, and reads in it all the same. */
const CODE_PAGE = "latin1";
const OUTPUT_ENCODING = process.env.PYTHONUTF8 === "1" ? "utf8" : CODE_PAGE;

const world = connect(PORT, "127.0.0.1");
const tell = (message: ProgramMessage) => world.write(`${JSON.stringify(message)}\n`);
const log = (text: string) => process.stderr.write(`${text}\n`, OUTPUT_ENCODING);

/** Unknown until the world greets. */
let startFaults: BridgeFaults | null = null;
const subscriptions = new Map<string, TickSubscription>();

world.on("connect", () => tell({ pid: process.pid }));
world.on("error", (error) => log(`world: ${error.message}`));
// Without a world there is no account to serve.
world.on("close", () => process.exit(1));

const messages = createInterface({ input: world });
// It passes the socket's error on.
messages.on("error", () => {});
messages.on("line", (line) => {
  const { faults, message, log: text, end, hangWhile }: WorldMessage = JSON.parse(line);
  if (text) log(text);
  if (faults && !startFaults) begin({ ...faults, neverReady: faults.neverReady || NEVER_READY });
  else if (message && !startFaults?.neverReady) write(message, faults);
  if (hangWhile) hang(hangWhile);
  if (end) void output.then(() => process.exit(0));
});

function begin(faults: BridgeFaults): void {
  startFaults = faults;
  if (faults.exitAfterMs !== null) setTimeout(() => process.exit(3), faults.exitAfterMs);
  log(`Brantel-Bridge ${VERSION} ${process.argv.slice(2).join(" ")}`);
  if (!faults.neverReady && !faults.readyOnlyOnStdout) log("JSON-RPC Server bereit");

  if (TICKS_PER_SECOND > 0) tickBySelf(TICKS_PER_SECOND);

  const input = createInterface({ input: process.stdin.setEncoding(CODE_PAGE) });
  input.on("line", onLine);
  input.on("close", () => request("eof", "shutdown", {}));
}

/** As in a call that doesn't return: what comes meanwhile waits in the pipes, and is read by whoever wakes up. */
function hang(file: string): void {
  const nothing = new Int32Array(new SharedArrayBuffer(4));
  const wait = () => {
    while (existsSync(file)) Atomics.wait(nothing, 0, 0, 20);
  };
  world.write(`${JSON.stringify({ hangs: true } satisfies ProgramMessage)}\n`, wait);
}

function onLine(line: string): void {
  const { id, method, params = {} } = JSON.parse(line);
  if (method === "version") {
    if (!startFaults?.neverReady) write({ id, result: { version: VERSION } });
  } else if (method === "subscribe_ticks") {
    subscribe(params);
    write({ id, result: { ok: true } });
  } else {
    request(id, method, params);
  }
}

const request = (id: unknown, method: string, params: Record<string, unknown>) =>
  tell({ request: { id, method, params } });

/** Each subscriber replaces its own list; ticks come for every symbol that anybody lists. */
function subscribe(subscription: TickSubscription): void {
  subscriptions.set(`${subscription.connection_id}:${subscription.subscriber}`, subscription);
  const watch: Record<string, string[]> = {};
  for (const { connection_id, symbols } of subscriptions.values()) {
    watch[connection_id] = [...new Set([...(watch[connection_id] ?? []), ...symbols])];
  }
  tell({ watch });
}

/** Lines go out one after the other, also while one of them is held in its middle. */
let output = Promise.resolve();

function write(message: object, faults?: BridgeFaults): void {
  const whole: Record<string, unknown> = { jsonrpc: "2.0", ...message };
  if (faults?.numericIds) whole.id = Number(whole.id);
  if (faults?.oversizedAnswer) whole.result = "x".repeat(TOO_LONG);
  const line = Buffer.from(`${JSON.stringify(whole)}\n`, OUTPUT_ENCODING);
  const middle = faults?.splitLines ? line.length >> 1 : line.length;
  output = output.then(async () => {
    process.stdout.write(line.subarray(0, middle));
    if (middle === line.length) return;
    await new Promise((resolve) => setTimeout(resolve, 5));
    process.stdout.write(line.subarray(middle));
  });
}

/** For measurements: ticks of its own, stamped finer than a millisecond. */
function tickBySelf(perSecond: number): void {
  const ROUND_MS = 10;
  setInterval(() => {
    for (let count = (perSecond * ROUND_MS) / 1_000; count > 0; count--) {
      const time = performance.timeOrigin + performance.now();
      write({ method: "event.tick", params: { connection_id: "bench", symbol: "BENCH", bid: 1, ask: 1.0001, time } });
    }
  }, ROUND_MS);
}

import { existsSync } from "node:fs";
import { connect } from "node:net";
import { createInterface } from "node:readline";
import type { TickSubscription } from "../../src/page-api/types";
import type { BridgeFaults, ProgramMessage, WorldMessage } from "./link";

/**
 * The bridge program that the main process starts. It uses the real bridge's protocol over its standard streams, and
 * forwards the requests to the simulated world. The accounts are part of the world's process, so they survive the end
 * of this program. Subscriptions are stored here, because a real bridge forgets them when it ends.
 */
const PORT = Number(process.env.KESTROVA_BRIDGE_WORLD_PORT);
const VERSION = process.env.KESTROVA_BRIDGE_VERSION ?? "0.3.80";
const NEVER_READY = process.env.KESTROVA_BRIDGE_NEVER_READY !== undefined;
const TICKS_PER_SECOND = Number(process.env.KESTROVA_BRIDGE_TICKS_PER_SECOND ?? 0);
const TOO_LONG = 20 * 1024 * 1024;
/**
 * Simulates the packed program on Windows: it always reads in the system's code page, and writes in it unless
 * PYTHONUTF8 is 1.
 */
const CODE_PAGE = "latin1";
const OUTPUT_ENCODING = process.env.PYTHONUTF8 === "1" ? "utf8" : CODE_PAGE;

const world = connect(PORT, "127.0.0.1");
const tell = (message: ProgramMessage) => world.write(`${JSON.stringify(message)}\n`);
const log = (text: string) => process.stderr.write(`${text}\n`, OUTPUT_ENCODING);

/** The faults that were set when the program started. Null until the simulated world has sent them. */
let startFaults: BridgeFaults | null = null;
const subscriptions = new Map<string, TickSubscription>();

world.on("connect", () => tell({ pid: process.pid }));
world.on("error", (error) => log(`world: ${error.message}`));
// Without the simulated world there are no accounts, so the program ends.
world.on("close", () => process.exit(1));

const messages = createInterface({ input: world });
// `messages` also emits the errors of its socket, which are already logged above.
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

/**
 * Blocks the whole program until the file is deleted. Requests that arrive in the meantime wait in the pipes and are
 * read afterwards.
 */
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
    write({ id, result: null });
  } else {
    request(id, method, params);
  }
}

const request = (id: unknown, method: string, params: Record<string, unknown>) =>
  tell({ request: { id, method, params } });

/** Stores the symbols of one subscriber. The program requests the ticks of all subscribers' symbols together. */
function subscribe(subscription: TickSubscription): void {
  subscriptions.set(`${subscription.connection_id}:${subscription.subscriber}`, subscription);
  const watch: Record<string, string[]> = {};
  for (const { connection_id, symbols } of subscriptions.values()) {
    watch[connection_id] = [...new Set([...(watch[connection_id] ?? []), ...symbols])];
  }
  tell({ watch });
}

/**
 * Resolves when all lines so far are written. The next line waits for this, because a line may be written in two parts.
 */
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

/** Sends ticks for the benchmarks. Their times are more precise than 1 ms. */
function tickBySelf(perSecond: number): void {
  const ROUND_MS = 10;
  setInterval(() => {
    for (let count = (perSecond * ROUND_MS) / 1_000; count > 0; count--) {
      const time = performance.timeOrigin + performance.now();
      write({ method: "event.tick", params: { connection_id: "bench", symbol: "BENCH", bid: 1, ask: 1.0001, time } });
    }
  }, ROUND_MS);
}

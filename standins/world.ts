import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { createServer as createHttpsServer } from "node:https";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { createMtAccounts, type MtAccounts } from "./bridge/accounts";
import { type BridgeLink, serveBridges } from "./bridge/link";
import type { Terminal as MetaTrader } from "./bridge/terminals";
import { type WorldCertificate, worldCertificate } from "./certificate";
import { createClock } from "./clock";
import { createExchanges, type Exchanges } from "./exchanges";
import { createFeed, type Feed } from "./feed";
import { type Loopback, listenOnLoopback } from "./loopback";
import { createMarket, type PriceProcess } from "./market";
import { createServer, type Server } from "./server";
import { type BridgeGate, createBridgeGate } from "./server/bridge-gate";
import type { Clock, HostHandler, WorldEnv } from "./types";
import { startWhaleService, type WhaleService } from "./whale";

export interface WorldOptions {
  /** Same seed, same prices. */
  seed?: number;
  /** World time at the start in ms; the real time when absent. */
  startTime?: number;
  /** How far the clock of the trader's own computer runs ahead of the world's. */
  computerAheadMs?: number;
  /** Where users, their state and the certificate outlive a run; all is forgotten at the end when absent. */
  folder?: string;
  /** Begins with the demo user's session (default true). */
  signedIn?: boolean;
  /** Lets the markets that rest at weekends trade on, so that a test runs on any day. */
  alwaysOpen?: boolean;
  /** The MetaTrader programs on this machine; by default three. */
  terminals?: readonly MetaTrader[];
  /** MetaTrader accounts that this machine's bridge has connected at the start (default 1). */
  connected?: number;
  /** Exchanges at which the demo user has an account with money alone; by default one with positions and orders. */
  exchanges?: string[];
}

/** The outside world of the terminal: every peer it talks to, with state, and with faults on command. */
export interface World {
  readonly port: number;
  readonly certificate: WorldCertificate;
  readonly clock: Clock;
  readonly market: PriceProcess;
  readonly accounts: MtAccounts;
  readonly bridges: BridgeLink;
  readonly server: Server;
  /** The maker's bridge servers, as far as a probe sees them. */
  readonly bridgeGate: BridgeGate;
  readonly exchanges: Exchanges;
  readonly feed: Feed;
  /** What the clock of the trader's own computer says. */
  computerNow(): number;
  /** The service on that computer. */
  readonly whale: WhaleService;
  /** What a proxy before all of it wants to hear as "name:password"; nobody asks when absent. */
  proxy: { user?: string };
  readonly env: WorldEnv;
  stop(): Promise<void>;
}

export async function startWorld(options: WorldOptions = {}): Promise<World> {
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), "kestrova-world-"));
  const program = join(projectFolder(), "out", "standins", "bridge.cjs");

  const clock = createClock(options.startTime);
  const market = createMarket({ seed: options.seed ?? 1, clock, alwaysOpen: options.alwaysOpen });
  const { terminals, connected } = options;
  const accounts = createMtAccounts({ market, clock, terminals, connected });
  let bridges: BridgeLink | undefined;
  const isBridgeConnected = () => bridges?.isServerConnected() ?? false;
  const server = createServer({
    clock,
    market,
    accounts,
    isBridgeConnected,
    exchanges: options.exchanges,
    folder: options.folder,
  });
  bridges = await serveBridges({ accounts, acceptsKey: server.users.acceptsBridgeKey });
  const bridgeGate = createBridgeGate();
  const exchanges = createExchanges({ clock, market });
  const feed = createFeed({ dataDir: folder, bridgeProgram: program });

  const handlers = [server, bridgeGate, feed, exchanges.binance, exchanges.bitget, exchanges.okx];
  const hosts = handlers.flatMap((handler) => handler.hosts);
  const certificate = await worldCertificate(folder, hosts);
  const proxy: World["proxy"] = {};
  const web = await listen(handlers, certificate, clock, proxy);
  const computerNow = () => clock.now() + (options.computerAheadMs ?? 0);
  const whale = await startWhaleService({ now: computerNow });
  return {
    port: web.port,
    certificate,
    clock,
    market,
    accounts,
    bridges,
    server,
    bridgeGate,
    exchanges,
    feed,
    computerNow,
    whale,
    proxy,
    env: {
      KESTROVA_WORLD_PORT: String(web.port),
      KESTROVA_WORLD_CA: certificate.file,
      KESTROVA_WORLD_SPKI: certificate.spkiHash,
      ...(options.signedIn === false ? {} : { KESTROVA_WORLD_SESSION: server.signIn() }),
      KESTROVA_LOCAL_UPDATE_KEY: feed.publicKey,
      BRANTEL_BRIDGE_PATH: program,
      KESTROVA_LOCAL_NODE: process.execPath,
      KESTROVA_BRIDGE_WORLD_PORT: String(bridges.port),
      KESTROVA_LOCAL_WHALE_PORT: String(whale.port),
    },
    async stop() {
      clock.end();
      await Promise.all([web.close(), bridges.stop(), whale.close()]);
      if (!options.folder) rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** One port plays every host: the name in the request says which. */
function listen(
  handlers: HostHandler[],
  certificate: WorldCertificate,
  clock: Clock,
  proxy: World["proxy"],
): Promise<Loopback> {
  const byHost = new Map(handlers.flatMap((handler) => handler.hosts.map((host) => [host, handler] as const)));
  const handlerOf = (host = "") => byHost.get(host.toLowerCase().replace(/:\d+$/, ""));
  const web = createHttpsServer({ cert: certificate.cert, key: certificate.key });
  web.on("request", async (request, response) => {
    const user = Buffer.from(request.headers["proxy-authorization"]?.split(" ")[1] ?? "", "base64").toString();
    if (proxy.user && user !== proxy.user) return void response.writeHead(407).end();
    const handler = handlerOf(request.headers.host);
    if (!handler) return void response.writeHead(421).end();
    response.setHeader("Date", new Date(clock.now()).toUTCString());
    try {
      await handler.request(request, response);
    } catch (error) {
      console.error(`[world] ${request.method} ${request.headers.host}${request.url}`, error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    }
  });
  web.on("upgrade", (request, socket, head) => {
    const handler = handlerOf(request.headers.host);
    if (handler?.upgrade) handler.upgrade(request, socket, head);
    else socket.destroy();
  });
  return listenOnLoopback(web);
}

/** This module runs from its source and from its bundle, which lie at different depths. */
function projectFolder(): string {
  let folder = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(folder, "package.json"))) folder = dirname(folder);
  return folder;
}

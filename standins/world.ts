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
import { Lateness } from "./lateness";
import { type Loopback, listenOnLoopback } from "./loopback";
import { createMarket, type PriceProcess } from "./market";
import { createServer, type Server } from "./server";
import { bridgeGate } from "./server/bridge-gate";
import type { Clock, HostHandler, WorldEnv } from "./types";
import { startWhaleService, type WhaleService } from "./whale";

export interface WorldOptions {
  /** Default: 1. The same seed gives the same prices. */
  seed?: number;
  /** The simulated time at the start, in ms. Default: the real time. */
  startTime?: number;
  /** How many ms the clock of the user's computer is ahead of the simulated time. Default: 0. */
  computerAheadMs?: number;
  /**
   * The folder that keeps users, their data and the certificate between runs. Default: everything is deleted at the
   * end.
   */
  folder?: string;
  /** True if the demo user is signed in at the start. Default: true. */
  signedIn?: boolean;
  /** True if all markets stay open at night, at weekends and on holidays, so that a test can run on any day. */
  alwaysOpen?: boolean;
  /** The MetaTrader programs on this computer. Default: four programs. */
  terminals?: readonly MetaTrader[];
  /** The number of MetaTrader accounts that are connected at the start. Default: 1. */
  connected?: number;
  /**
   * The exchanges where the demo user has an account. These accounts contain money, but no positions or orders.
   * Default: one account with positions and orders.
   */
  exchanges?: string[];
  /** How many ms the server, the exchange accounts and the bridge are late (see `Lateness`). Default: 0. */
  late?: number;
}

/**
 * The simulated outside world: all servers and programs that the terminal talks to. Tests can make each of them fail.
 */
export interface World {
  readonly port: number;
  readonly certificate: WorldCertificate;
  readonly clock: Clock;
  readonly market: PriceProcess;
  readonly accounts: MtAccounts;
  readonly bridges: BridgeLink;
  readonly server: Server;
  readonly exchanges: Exchanges;
  readonly feed: Feed;
  /** Returns the time of the user's computer, which can differ from the simulated time. */
  computerNow(): number;
  /** The whale alarm's service, which runs on the user's computer. */
  readonly whale: WhaleService;
  /** The login that a proxy in front of all hosts demands, as "name:password". Default: no login is needed. */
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
  const late = new Lateness(options.late);
  let bridges: BridgeLink | undefined;
  const isBridgeConnected = () => bridges?.isServerConnected() ?? false;
  const server = createServer({
    clock,
    market,
    accounts,
    isBridgeConnected,
    exchanges: options.exchanges,
    folder: options.folder,
    late,
  });
  bridges = await serveBridges({ accounts, late, acceptsKey: server.users.acceptsBridgeKey });
  const exchanges = createExchanges({ clock, market });
  const feed = createFeed({ dataDir: folder, bridgeProgram: program });

  const handlers = [server, bridgeGate, feed, ...Object.values<HostHandler>({ ...exchanges })];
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
      late.end();
      await Promise.all([web.close(), bridges.stop(), whale.close()]);
      if (!options.folder) rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Starts the server for all hosts. The `Host` header of a request selects the handler. */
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

/**
 * Returns the project's root folder. Searches upwards, because the source file and its bundle lie at different depths.
 */
function projectFolder(): string {
  let folder = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(folder, "package.json"))) folder = dirname(folder);
  return folder;
}

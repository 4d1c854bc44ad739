import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { SERVER_HOSTS } from "../../src/page-api/hosts";
import type { MtAccounts } from "../bridge/accounts";
import { type Answer, addressOf, answer, Faults, readBody } from "../http";
import type { Lateness } from "../lateness";
import type { PriceProcess } from "../market";
import type { Clock, HostHandler } from "../types";
import { type AiCoach, createAiCoach } from "./ai-coach";
import { aiTraderStatus } from "./ai-trader";
import { analysisRoutes } from "./analysis";
import { bridgeRoutes, type Relay } from "./bridge-routes";
import { createEventDesk, type EventDesk } from "./calendar";
import { type Crypto, createCrypto } from "./crypto";
import { createEventStreams, type EventStreams } from "./events";
import { createJournals, type Journal } from "./journal";
import { marketHistoryRoutes } from "./market-history";
import { marketRoutes } from "./market-routes";
import { GOOGLE_PATH, type Language, newPasswordPage, signedInPage, signInPage } from "./pages";
import { DONE, MISSING_ROUTE, type Routes, refuse } from "./routes";
import { selfTest } from "./self-test";
import { userRoutes } from "./user-routes";
import { createUsers, type User, type Users } from "./users";
import { whaleRoutes } from "./whales";

export interface ServerOptions {
  clock: Clock;
  market: PriceProcess;
  accounts: MtAccounts;
  /** Returns true if a bridge with a valid key is connected to the server. */
  isBridgeConnected(): boolean;
  /**
   * The exchanges where the demo user has an account with money only. Default: one account with positions and orders.
   */
  exchanges?: string[];
  /** The folder that keeps the users' data between runs. Default: the data is kept in memory only. */
  folder?: string;
  late: Lateness;
}

/** Simulates the server that the terminal signs in to. */
export interface Server extends HostHandler {
  readonly users: Users;
  readonly relay: Relay;
  readonly streams: EventStreams;
  readonly crypto: Crypto;
  readonly calendar: EventDesk;
  readonly coach: AiCoach;
  journal(user?: User): Journal;
  /** The number of requests to each route, by "METHOD /path". */
  readonly requests: ReadonlyMap<string, number>;
  /** Makes a route fail: "/api/alerts" for all methods, or "PUT /api/alerts" for one method. */
  fail: Faults["fail"];
  mend: Faults["mend"];
  /** What the server says about the signed-in user. Default: only the id. */
  sessionFields: readonly ("id" | "email")[];
  /** Starts a session and returns its cookie as "name=value". */
  signIn(user?: User): string;
}

/** The routes whose answers show a change late. All of them list what a user owns. */
const LISTS = new Set(
  [
    ...["alerts", "workspaces", "whale/automatik", "personal-journal/analyse", "personal-journal/notiz"],
    ...["bridge/data", "bridge/results", "bridge/status"],
    ...["crypto/account/balances", "crypto/connections", "crypto/tpsl-schalter"],
    ...["einstiege", "holdings", "maker-nachzieher", "meta", "orders", "plan-order", "position-tpsl", "positions"].map(
      (name) => `crypto/trade/${name}`,
    ),
  ].map((path) => `GET /api/${path}`),
);

const SESSION_COOKIE = "__Secure-authjs.session-token";
const CSRF_COOKIE = "__Host-authjs.csrf-token";
const SESSION_SECONDS = 30 * 86_400;

export function createServer(options: ServerOptions): Server {
  const { clock, market, accounts, isBridgeConnected, exchanges, folder, late } = options;
  const users = createUsers(folder, exchanges);
  const faults = new Faults();
  const streams = createEventStreams(clock, late);
  const relay: Relay = { delayMs: 400, offline: false, candlesUntil: Number.POSITIVE_INFINITY };
  const crypto = createCrypto({ market, clock, users, streams, empty: exchanges !== undefined });
  const journals = createJournals(clock, accounts);
  const calendar = createEventDesk(market, clock);
  const coach = createAiCoach();
  const requests = new Map<string, number>();
  const csrfTokens = new Set<string>();

  const routes: Routes = {
    ...bridgeRoutes({ accounts, clock, users, relay, isBridgeConnected }),
    ...crypto.routes,
    ...marketRoutes(market, streams, relay),
    ...marketHistoryRoutes(market, clock),
    ...calendar.routes,
    ...coach.routes,
    ...analysisRoutes(market, clock),
    ...whaleRoutes(market, clock),
    ...userRoutes(users),
    ...journals.routes,
    "GET /api/konto/rolle": () => ({ body: { admin: false } }),
    "GET /api/ki/terminal-stand": () => ({ body: aiTraderStatus(market, clock.now()) }),
    "GET /api/connectors/selftest": ({ user, query }) => ({
      body: selfTest(query.get("lang") === "de" ? "de" : "en", {
        bridge: isBridgeConnected(),
        accounts: user === users.demo ? accounts.serverConnections({ local: isBridgeConnected() }).length : 0,
        exchanges: user.exchanges.map(({ exchange }) => exchange),
      }),
    }),
    "POST /api/terminal-error": () => DONE,
  };

  const signIn = (user: User = users.demo) => `${SESSION_COOKIE}=${users.openSession(user)}`;

  async function route(request: IncomingMessage, response: ServerResponse): Promise<Answer | undefined> {
    const { pathname, searchParams: query } = addressOf(request);
    const token = cookiesOf(request).get(SESSION_COOKIE);
    const user = users.bySession(token);
    const key = `${request.method} ${pathname}`;

    if (!pathname.startsWith("/api/")) return htmlPage(request, pathname, user);
    // The following requests come before the sign-in, so they need no session.
    if (key === "GET /api/health") return {};
    if (key === "GET /api/auth/session")
      return {
        body: user ? { user: Object.fromEntries(server.sessionFields.map((name) => [name, user[name]])) } : null,
      };
    if (pathname === GOOGLE_PATH) return { status: 302, headers: { Location: "https://accounts.google.com/signin" } };
    if (key === "GET /api/auth/csrf") return issueCsrfToken();
    if (key === "POST /api/auth/signout") {
      const form = new URLSearchParams(await readBody(request));
      const csrfToken = form.get("csrfToken") ?? "";
      if (cookiesOf(request).get(CSRF_COOKIE) !== csrfToken || !csrfTokens.delete(csrfToken))
        return refuse(400, "csrf");
      users.endSession(token);
      return { headers: { "Set-Cookie": `${SESSION_COOKIE}=; Path=/; Secure; Max-Age=0` } };
    }

    if (!user) return { status: 401 };
    const found = routes[key];
    if (!found) return MISSING_ROUTE;
    const call = { user, query, body: await jsonBody(request), request, response };
    const made = await (LISTS.has(key) ? late.shown(`${user.id} ${request.url}`, () => found(call)) : found(call));
    await late.answer();
    return made;
  }

  function issueCsrfToken(): Answer {
    const csrfToken = randomBytes(24).toString("hex");
    csrfTokens.add(csrfToken);
    users.secrets.push(csrfToken);
    const cookie = `${CSRF_COOKIE}=${csrfToken}; Path=/; Secure; HttpOnly; SameSite=Lax`;
    return { headers: { "Set-Cookie": cookie }, body: { csrfToken } };
  }

  async function htmlPage(request: IncomingMessage, path: string, user: User | undefined): Promise<Answer> {
    const [, prefix = "", name = ""] = /^\/(?:([a-z]{2})(?:\/|$))?(.*)$/.exec(path) ?? [];
    const language: Language = prefix === "en" ? "en" : "de";
    const html = (body: string): Answer => ({ headers: { "Content-Type": "text/html; charset=utf-8" }, body });
    const home = prefix ? `/${prefix}` : "/";
    if (name === "forgot-password") return html(newPasswordPage(language));
    if (name !== "login") return html(signedInPage(language));
    if (request.method !== "POST")
      return user ? { status: 303, headers: { Location: home } } : html(signInPage(language, false));
    const form = new URLSearchParams(await readBody(request));
    const known = users.signIn(form.get("email") ?? "", form.get("password") ?? "");
    if (!known) return { ...html(signInPage(language, true)), status: 401 };
    // Use the same attributes as `takeLocalSession` in the main process, which stores the same cookie.
    const attributes = `Path=/; Secure; HttpOnly; SameSite=None; Max-Age=${SESSION_SECONDS}`;
    return { status: 303, headers: { Location: home, "Set-Cookie": `${signIn(known)}; ${attributes}` } };
  }

  const server: Server = {
    hosts: SERVER_HOSTS,
    users,
    relay,
    streams,
    crypto,
    calendar,
    coach,
    journal: (user = users.demo) => journals.of(user),
    requests,
    fail: (path, fault) => faults.fail(path, fault),
    mend: (path) => faults.mend(path),
    sessionFields: ["id"],
    signIn,
    request(request, response) {
      const key = `${request.method} ${addressOf(request).pathname}`;
      requests.set(key, (requests.get(key) ?? 0) + 1);
      return answer(request, response, faults, () => route(request, response));
    },
  };
  return server;
}

function cookiesOf(request: IncomingMessage): Map<string, string> {
  const pairs = (request.headers.cookie ?? "").split("; ").map((pair) => pair.split("="));
  return new Map(pairs.map(([name = "", ...value]) => [name, value.join("=")]));
}

async function jsonBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const text = await readBody(request);
  try {
    const body: unknown = JSON.parse(text);
    return typeof body === "object" && body !== null ? (body as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}

import { HOSTS } from "../page-api/hosts";
import type { LocalSelfTestReport, LocalSelfTestRow, SelfTestStatus, ServerBridgeStatus } from "../page-api/types";
import { ALLOWED_API_HOSTS, APP_URL, UPDATES_URLS } from "./config";
import { exchange, headerOf } from "./server/http-exchange";
import { within } from "./within";

const TIMEOUT_MS = 4_000;
const VERSION_TIMEOUT_MS = 2_000;
const UHR_OK_S = 30;
const UHR_WARN_S = 120;

export interface FetchedText {
  status: number;
  date: string | null;
  text: string;
  ms: number;
}
export interface SelfTestSources {
  appUrl: string;
  hosts: readonly string[];
  feeds: readonly string[];
  fetchText: (address: string) => Promise<FetchedText>;
  bridgeState: () => string;
  /** Returns the bridge's answer to `version`, or null if there is no bridge. */
  bridgeVersion: () => unknown;
  statusLast: () => Pick<ServerBridgeStatus, "state"> | null;
  now: () => number;
}

/**
 * Runs the checks that only this computer can make. Changes nothing. A failed check is a row in the report, not an
 * error.
 */
export async function pruefeLokal(sources: Partial<SelfTestSources> = {}): Promise<LocalSelfTestReport> {
  const { appUrl = APP_URL, feeds = UPDATES_URLS, fetchText = fetchPlainText, now = Date.now } = sources;
  const { bridgeState = () => "idle", bridgeVersion = () => null } = sources;
  const { statusLast = () => ({ state: "unknown" }) } = sources;
  const pruefungen: LocalSelfTestRow[] = [];
  let drift: number | null = null;

  for (const origin of sources.hosts ?? serverHosts(appUrl)) {
    const answer = await attempt(() => fetchText(`${origin}/api/health`));
    if (answer.ok && answer.value.status === 200) drift ??= uhrAbweichungSek(answer.value.date, now(), answer.value.ms);
    pruefungen.push(serverRow(hostOf(origin), answer));
  }
  const clock = bewerteUhr(drift);
  pruefungen.push(row("lokal.uhr", "n.uhr", clock, drift === null ? "unknown" : `drift=${drift}s`, "h.clock"));

  for (const feed of feeds) {
    const answer = await attempt(() => fetchText(`${feed}latest.yml`));
    pruefungen.push(feedRow(hostOf(feed), answer));
  }

  const state = textOf(bridgeState) || "unknown";
  const running = state === "running" ? "ok" : state === "starting" ? "warn" : "fail";
  pruefungen.push(row("lokal.bridge.prozess", "n.bridgeProzess", running, `state=${state}`, "h.bridge"));
  const version = state === "running" ? await askVersion(bridgeVersion) : { status: "uebersprungen" as const };
  const detail = version.detail ?? "not_running";
  pruefungen.push(row("lokal.bridge.version", "n.bridgeVersion", version.status, detail, "h.bridge"));

  const signIn = textOf(() => statusLast()?.state) || "unknown";
  const unsure = signIn === "error" || signIn === "unknown";
  const signedIn = signIn === "logged_out" ? "fail" : unsure ? "warn" : "ok";
  pruefungen.push(row("lokal.anmeldung", "n.anmeldung", signedIn, `state=${signIn}`, unsure ? "h.server" : "h.login"));

  const anzahl = { ok: 0, warn: 0, fail: 0, uebersprungen: 0 };
  for (const { status } of pruefungen) anzahl[status]++;
  const gesamt = anzahl.fail > 0 ? "fail" : anzahl.warn > 0 ? "warn" : "ok";
  return { stand: new Date(now()).toISOString(), gesamt, anzahl, pruefungen };
}

/** Returns the server's origins at both domains, because some networks block only one of the domains. */
export function serverHosts(appUrl: string = APP_URL): string[] {
  const other = appUrl.includes(HOSTS.productDomain) ? HOSTS.makerDomain : `app.${HOSTS.productDomain}`;
  return ALLOWED_API_HOSTS.includes(other) ? [appUrl, `https://${other}`] : [appUrl];
}

/**
 * Returns by how many seconds the server's clock is ahead, assuming that the server answered halfway through the
 * request.
 */
export function uhrAbweichungSek(date: string | null, now: number, ms: number): number | null {
  const server = date ? Date.parse(date) : Number.NaN;
  return Number.isNaN(server) ? null : Math.round((server - (now - ms / 2)) / 1000);
}

export function bewerteUhr(seconds: number | null): SelfTestStatus {
  if (seconds === null) return "uebersprungen";
  const drift = Math.abs(seconds);
  return drift < UHR_OK_S ? "ok" : drift < UHR_WARN_S ? "warn" : "fail";
}

type Attempt<T> = { ok: true; value: T } | { ok: false; timeout: boolean };

async function attempt<T>(action: () => Promise<T>): Promise<Attempt<T>> {
  try {
    return { ok: true, value: await action() };
  } catch (failure) {
    const { name, message } = failure as Error;
    return { ok: false, timeout: name === "AbortError" || /abort/i.test(message) };
  }
}

function serverRow(host: string, answer: Attempt<FetchedText>): LocalSelfTestRow {
  const make = (status: SelfTestStatus, detail: string) =>
    row(`lokal.server.${host}`, "n.server", status, detail, "h.server", host);
  if (!answer.ok) return make("fail", answer.timeout ? "timeout" : "unreachable");
  const { status, ms } = answer.value;
  return status === 200 ? make("ok", `http=200; ms=${ms}`) : make("fail", `http=${status}`);
}

/**
 * Returns the result for an update feed. A failure is only a warning, because updates then come from the other feed.
 */
function feedRow(host: string, answer: Attempt<FetchedText>): LocalSelfTestRow {
  const make = (status: SelfTestStatus, detail: string) =>
    row(`lokal.feed.${host}`, "n.feed", status, detail, "h.feed", host);
  if (!answer.ok) return make("warn", "unreachable");
  const { status, text, ms } = answer.value;
  return status === 200 && /^version:/m.test(text) ? make("ok", `http=200; ms=${ms}`) : make("warn", `http=${status}`);
}

async function askVersion(bridgeVersion: () => unknown): Promise<{ status: SelfTestStatus; detail?: string }> {
  const answer = await within(
    VERSION_TIMEOUT_MS,
    attempt(async () => bridgeVersion()),
  );
  if (!answer?.ok) return { status: "warn", detail: "no_answer" };
  const version = String(versionIn(answer.value) ?? "");
  return version ? { status: "ok", detail: `version=${version.slice(0, 40)}` } : { status: "uebersprungen" };
}

function versionIn(answer: unknown): unknown {
  if (typeof answer !== "object" || answer === null) return answer;
  const { version, result } = answer as { version?: unknown; result?: unknown };
  return version || result || JSON.stringify(answer);
}

function row(
  id: string,
  nameKey: string,
  status: SelfTestStatus,
  detail: string,
  advice: string,
  host?: string,
): LocalSelfTestRow {
  const nameSuffix = host ? ` (${host})` : "";
  return { id, gruppe: "lokal", status, detail, hinweisKey: status === "ok" ? "" : advice, nameKey, nameSuffix };
}

/** Fetches a text. Returns a redirect as a response instead of following the redirect. */
async function fetchPlainText(address: string, timeoutMs = TIMEOUT_MS): Promise<FetchedText> {
  const start = Date.now();
  const answer = await exchange({
    url: address,
    cache: "no-store",
    timeoutMs,
    maxBytes: 1024 * 1024,
    redirects: "report",
  });
  const ms = Date.now() - start;
  if (!answer.failure) {
    const date = headerOf(answer.headers, "date") || null;
    return { status: answer.status, date, text: answer.body.toString("utf8"), ms };
  }
  if (answer.status > 0) return { status: answer.status, date: null, text: "", ms };
  throw new Error(answer.failure === "timeout" ? "aborted" : answer.message || answer.failure);
}

function textOf(read: () => unknown): string {
  try {
    return String(read() ?? "");
  } catch {
    return "";
  }
}

const hostOf = (origin: string) => URL.parse(origin)?.hostname ?? origin;

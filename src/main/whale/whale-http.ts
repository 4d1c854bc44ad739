import { WHALE_SERVICE_ORIGIN } from "../../page-api/hosts";
import { isRecord } from "../../page-api/is-record";
import { startLimit } from "../../page-api/limit";
import type { WhaleHttpResponse } from "../../page-api/types";
import { IS_PACKAGED } from "../config";
import { decodeBase64 } from "./base64";

/** Set by the build. True if the program talks to simulated servers on this computer, false in packaged programs. */
declare const __LOCAL_WORLD__: boolean;

/**
 * The port of the whale service in local tests. Each test run sets its own port, because several can run at the same
 * time.
 */
const LOCAL_PORT = __LOCAL_WORLD__ && !IS_PACKAGED ? process.env.KESTROVA_LOCAL_WHALE_PORT : undefined;

const AUTH_HEADERS = ["x-whale-user", "x-whale-geraet", "x-whale-key", "x-whale-challenge", "x-whale-signature"];
const ALL_HEADERS = ["content-type", ...AUTH_HEADERS];

/** The allowed requests to the local service: for each path, the method and the exact list of headers. */
const ROUTES = new Map<string, { method: string; headers: readonly string[] }>([
  ["/api/whale/gesundheit", { method: "GET", headers: [] }],
  ["/api/whale/challenge", { method: "POST", headers: ["content-type"] }],
  ["/api/whale/bootstrap", { method: "POST", headers: ["content-type"] }],
  ["/api/whale/intent", { method: "GET", headers: AUTH_HEADERS }],
  ["/api/whale/bestaetigung", { method: "POST", headers: ALL_HEADERS }],
]);

const REQUEST_KEYS = ["url", "method", "headers", "bodyB64"];
const MAX_BODY_BYTES = 65_536;
const TIMEOUT_MS = 5_000;

/**
 * Sends a request of the page to the local whale alarm service. The page can't do this itself, because the service
 * doesn't accept requests from other origins.
 */
export async function whaleFetch(request: unknown, send: typeof fetch = fetch): Promise<WhaleHttpResponse> {
  const { url, method, headers, body } = checkRequest(request);
  if (LOCAL_PORT) url.port = LOCAL_PORT;
  const limit = new AbortController();
  const endLimit = startLimit(TIMEOUT_MS, () => limit.abort(new DOMException("timeout", "TimeoutError")));
  try {
    const response = await send(url, { method, headers, body, redirect: "error", signal: limit.signal });
    const bytes = await readBounded(response);
    const contentType = response.headers.get("content-type");
    return {
      status: response.status,
      statusText: response.statusText,
      headers: contentType === null ? [] : [["content-type", contentType]],
      bodyB64: bytes.toString("base64"),
    };
  } finally {
    endLimit();
  }
}

/** Checks a request. The order of the checks decides which error message the caller gets, so don't change the order. */
function checkRequest(request: unknown) {
  if (!isRecord(request)) throw new Error("ungueltige Whale-HTTP-Anfrage");
  if (!sameSet(Object.keys(request), REQUEST_KEYS)) throw new Error("ungueltige Whale-HTTP-Feldmenge");
  const { url: address, method, headers: given, bodyB64 } = request;
  if (typeof address !== "string" || (method !== "GET" && method !== "POST") || !isRecord(given)) {
    throw new Error("ungueltige Whale-HTTP-Anfrage");
  }
  if (!URL.canParse(address)) throw new Error("ungueltige Whale-HTTP-URL");
  const url = new URL(address);
  const route = ROUTES.get(url.pathname);
  const isBare = !url.username && !url.password && !url.search && !url.hash;
  if (url.origin !== WHALE_SERVICE_ORIGIN || !isBare || route?.method !== method) {
    throw new Error("Whale-HTTP-Ziel nicht erlaubt");
  }
  const headers = checkHeaders(given, route.headers);
  if (method === "GET") {
    if (bodyB64 !== null) throw new Error("Whale-HTTP-GET darf keinen Body haben");
    return { url, method, headers, body: undefined };
  }
  if (headers["content-type"] !== "application/json") throw new Error("Whale-HTTP-POST muss JSON sein");
  return { url, method, headers, body: b64Strikt(bodyB64, MAX_BODY_BYTES) };
}

function checkHeaders(given: Record<string, unknown>, wanted: readonly string[]): Record<string, string> {
  const entries = Object.entries(given).map(([name, value]) => [name.toLowerCase(), value] as const);
  const isValid = entries.every(
    ([name, value]) =>
      ALL_HEADERS.includes(name) && typeof value === "string" && value.length >= 1 && value.length <= 256,
  );
  if (!isValid) throw new Error("ungueltige Whale-HTTP-Header");
  const headers = Object.fromEntries(entries) as Record<string, string>;
  const names = Object.keys(headers);
  if (names.length !== entries.length) throw new Error("doppelter Whale-HTTP-Header");
  if (!sameSet(names, wanted)) throw new Error("ungueltige Whale-HTTP-Header-Feldmenge");
  return headers;
}

function b64Strikt(value: unknown, maxBytes: number) {
  const bytes = decodeBase64(value, maxBytes);
  if (!bytes) throw new Error("ungueltiger Whale-HTTP-Body");
  return bytes;
}

async function readBounded(response: Response): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) throw new Error("Whale-HTTP-Antwort zu gross");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

const sameSet = (names: readonly string[], wanted: readonly string[]) =>
  names.length === wanted.length && wanted.every((name) => names.includes(name));

import { posix } from "node:path";
import type { ApiFetchRequest } from "../../page-api/types";
import { answerLimitOf } from "../../page-api/writes";
import { ALLOWED_API_HOSTS } from "../config";

const METHODS = new Set(["GET", "POST", "PUT", "DELETE", "PATCH", "HEAD"]);
const HEADERS = new Set(["content-type", "accept", "x-requested-with", "cache-control", "x-idempotency-key"]);
const MAX_BODY_BYTES = 256 * 1024;
/** The size limit for a chart picture, as base64 inside JSON. */
const MAX_PICTURE_BYTES = 2.5 * 1024 * 1024;
const PICTURES_PATH = "/api/personal-journal/screenshot";
/** Routes that return a bridge key as plain text, so the page must not call them. */
const RENDERER_BLOCKED_PATHS: readonly string[] = ["/api/bridge/keys/issue"];

export interface CheckedRequest {
  url: URL;
  method: string;
  headers: Record<string, string>;
  body: string | undefined;
  timeoutMs: number;
  maxBytes: number;
}

/**
 * Checks a request, and returns the parts that may be sent to the server. If the request isn't allowed, throws an error
 * that says why.
 */
export function checkRequest(request: ApiFetchRequest, fromPage: boolean): CheckedRequest {
  const url = typeof request.url === "string" ? URL.parse(request.url) : null;
  if (fromPage && url && isBlockedPath(url.pathname)) {
    throw new Error(`endpoint not exposed to renderer: ${url.pathname}`);
  }
  if (typeof request.url !== "string") throw new Error("url required");
  if (!url) throw new Error("invalid url");
  if (url.protocol !== "https:") throw new Error("https only");
  if (!ALLOWED_API_HOSTS.includes(url.hostname)) throw new Error(`host not allowed: ${url.hostname}`);
  const method = String(request.method ?? "GET").toUpperCase();
  if (!METHODS.has(method)) throw new Error("method not allowed");

  const body = bodyText(request.body);
  const maxBodyBytes = method === "POST" && url.pathname === PICTURES_PATH ? MAX_PICTURE_BYTES : MAX_BODY_BYTES;
  if (body !== undefined && Buffer.byteLength(body) > maxBodyBytes) throw new Error("body too large");
  const timeoutMs = answerLimitOf(method, url.pathname);
  const headers = allowedHeaders(request.headers);
  const names = new Set(Object.keys(headers).map((name) => name.toLowerCase()));
  if (body && !names.has("content-type")) headers["Content-Type"] = "application/json";
  if (!names.has("accept")) headers.Accept = "application/json";
  // Tell the server the time limit, so that it doesn't work on the request any longer than this.
  headers["x-client-timeout-ms"] = String(timeoutMs);
  return { url, method, headers, body, timeoutMs, maxBytes: capOf(url.pathname) };
}

/** Returns true if a redirect may be followed. Its target must be allowed for requests, too. */
export function mayFollow(target: string, fromPage: boolean): boolean {
  const url = URL.parse(target);
  if (url?.protocol !== "https:" || !ALLOWED_API_HOSTS.includes(url.hostname)) return false;
  return !(fromPage && isBlockedPath(url.pathname));
}

/**
 * Returns true for a blocked route. Decodes the path first, because the server may accept a route with escapes, dots,
 * double slashes or capital letters, too.
 */
function isBlockedPath(path: string): boolean {
  const decoded = path.replace(/%([0-9a-f]{2})/gi, (_escape, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
  return RENDERER_BLOCKED_PATHS.includes(posix.normalize(decoded).replace(/\/$/, "").toLowerCase());
}

function bodyText(body: unknown): string | undefined {
  if (body === undefined || body === null) return undefined;
  return typeof body === "string" ? body : JSON.stringify(body);
}

function allowedHeaders(headers: unknown): Record<string, string> {
  if (typeof headers !== "object" || headers === null) return {};
  return Object.fromEntries(
    Object.entries(headers).filter(([name, value]) => typeof value === "string" && HEADERS.has(name.toLowerCase())),
  );
}

function capOf(path: string): number {
  if (path.startsWith("/api/market/history/")) return 24 * 1024 * 1024;
  if (path === PICTURES_PATH) return MAX_PICTURE_BYTES;
  // An answer has up to 5,000 events of several kilobytes, each with an explanation and an AI analysis.
  if (path === "/api/market/ereignisse") return 32 * 1024 * 1024;
  return GROWING_PATHS.test(path) ? 4 * 1024 * 1024 : 1024 * 1024;
}

/**
 * Routes whose answers may be larger than those of other routes, because the answers grow with the user's data:
 * thousands of trades and notes per year, all purchases and sales of a coin (for its average price), and all workspaces
 * in one answer.
 */
const GROWING_PATHS = /^\/api\/(personal-journal\/|workspaces$|crypto\/trade\/holdings$)/;

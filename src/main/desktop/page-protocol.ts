import { readFile } from "node:fs/promises";
import { extname, join, sep } from "node:path";
import { protocol } from "electron";
import { PAGE_FOLDER, PAGE_ORIGIN } from "../config";
import { PAGE_POLICY } from "./page-policy";

const SCHEME = new URL(PAGE_ORIGIN).protocol.slice(0, -1);

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".txt": "text/plain; charset=utf-8",
  ".json": "application/json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".woff2": "font/woff2",
};
/** The build puts a hash of the content into these names. */
const HASHED = /^\/assets\//;

/** Must happen before the shell is ready. The page gets the rights of a secure site, and its compiled code is kept. */
export function announcePageProtocol(): void {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, codeCache: true };
  protocol.registerSchemesAsPrivileged([{ scheme: SCHEME, privileges }]);
}

export function servePage(): void {
  protocol.handle(SCHEME, ({ url }) => answerPage(url));
}

/** A file of the built page and nothing else. */
export async function answerPage(address: string, folder = PAGE_FOLDER): Promise<Response> {
  const url = new URL(address);
  const path = fileOf(url, folder);
  const type = path && TYPES[extname(path)];
  if (!path || !type) return new Response(null, { status: 404 });
  try {
    return new Response(new Uint8Array(await readFile(path)), {
      headers: {
        "Content-Type": type,
        "Content-Security-Policy": PAGE_POLICY,
        "X-Content-Type-Options": "nosniff",
        "Cache-Control": HASHED.test(url.pathname) ? "max-age=31536000, immutable" : "no-cache",
      },
    });
  } catch {
    return new Response(null, { status: 404 });
  }
}

function fileOf(url: URL, folder: string): string | null {
  if (`${url.protocol}//${url.host}` !== PAGE_ORIGIN) return null;
  try {
    const path = join(folder, decodeURIComponent(url.pathname));
    return path.startsWith(folder + sep) ? path : null;
  } catch {
    return null;
  }
}

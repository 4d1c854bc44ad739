import { readFile } from "node:fs/promises";
import { extname, join, sep } from "node:path";
import { protocol } from "electron";
import { KEPT_ELEMENT } from "../../page-api/own-page";
import { PAGE_FOLDER, PAGE_ORIGIN, PAGE_URL } from "../config";
import { keptStorage } from "./kept-storage";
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
/** The build adds a hash of the content to the names of these files, so the browser may cache them for long. */
const HASHED = /^\/assets\//;

/**
 * Gives the page the rights of a secure site, and lets the browser cache its compiled code. Call before the app is
 * ready.
 */
export function announcePageProtocol(): void {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, codeCache: true };
  protocol.registerSchemesAsPrivileged([{ scheme: SCHEME, privileges }]);
}

export function servePage(): void {
  protocol.handle(SCHEME, async ({ url }) => {
    const answer = await answerPage(url);
    return url === PAGE_URL ? withKept(answer, await keptStorage.all()) : answer;
  });
  // Load Node's classes for web responses while the window opens. Otherwise the page's first request would wait for
  // them.
  setImmediate(() => new Response());
}

/** Adds the page's stored data to the page's document, so that the data is there before the page's code runs. */
async function withKept(answer: Response, kept: string | null): Promise<Response> {
  const data = `<script type="application/json" id="${KEPT_ELEMENT}">${kept?.replaceAll("<", "\\u003c") ?? null}</script>`;
  const html = (await answer.text()).replace("</head>", (end) => data + end);
  return new Response(html, { status: answer.status, headers: answer.headers });
}

/** Returns a file of the built page. Returns status 404 for everything else. */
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

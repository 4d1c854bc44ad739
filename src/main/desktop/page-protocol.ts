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
/** The build puts a hash of the content into these names. */
const HASHED = /^\/assets\//;

/** Must happen before the shell is ready. The page gets the rights of a secure site, and its compiled code is kept. */
export function announcePageProtocol(): void {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, codeCache: true };
  protocol.registerSchemesAsPrivileged([{ scheme: SCHEME, privileges }]);
}

export function servePage(): void {
  protocol.handle(SCHEME, async ({ url }) => {
    const answer = await answerPage(url);
    return url === PAGE_URL ? withKept(answer, await keptStorage.all()) : answer;
  });
  // Loads the runtime's web classes while the window opens; else the page's first request would wait for them.
  setImmediate(() => new Response());
}

/** The page finds what it has kept in its own document, before its code runs. */
async function withKept(answer: Response, kept: string | null): Promise<Response> {
  const data = `<script type="application/json" id="${KEPT_ELEMENT}">${kept?.replaceAll("<", "\\u003c") ?? null}</script>`;
  const html = (await answer.text()).replace("</head>", (end) => data + end);
  return new Response(html, { status: answer.status, headers: answer.headers });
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

import { readFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import { join } from "node:path";
import type { CustomScheme, Protocol } from "electron";
import { listenOnLoopback } from "../loopback";

/**
 * The path of the HTML document that shows a page below the menu bar. `FRAME` is the document's file, relative to
 * `out/standins`, because this source file is bundled into that folder.
 */
export const FRAME_PATH = "/.window";
const FRAME = join(import.meta.dirname, "..", "..", "standins", "electron", "window-frame.html");

type Handler = Parameters<Protocol["handle"]>[1];

const handlers = new Map<string, Handler>();
const schemes: string[] = [];
let server: ReturnType<typeof listenOnLoopback> | undefined;

/**
 * Simulates the program's own URL schemes, because an installed browser doesn't support them. Each scheme gets host
 * names below `localhost`, and their requests reach this process. The browser treats pages on `localhost` as secure, so
 * they need no certificate.
 */
export const protocol = {
  registerSchemesAsPrivileged(given: CustomScheme[]): void {
    schemes.push(...given.map(({ scheme }) => scheme));
    server ??= listenOnLoopback(
      createServer((request, response) => {
        const address = inProgram(`http://${request.headers.host}${request.url}`);
        answer(address, response).catch(() => response.destroy());
      }),
    );
  },
  handle(scheme, handler): void {
    handlers.set(scheme, handler);
  },
} satisfies Pick<Protocol, "registerSchemesAsPrivileged" | "handle">;

async function answer(address: string, response: ServerResponse): Promise<void> {
  if (new URL(address).pathname === FRAME_PATH) {
    response.writeHead(200, { "Content-Type": "text/html" }).end(readFileSync(FRAME));
    return;
  }
  const handler = handlers.get(new URL(address).protocol.slice(0, -1));
  if (!handler) throw new Error("net::ERR_UNKNOWN_URL_SCHEME");
  const { status, headers, body } = await handler(new Request(address));
  // The page may be shown in a frame below the menu bar, so allow frames of the same origin.
  const policy = headers.get("Content-Security-Policy")?.replace("frame-ancestors 'none'", "frame-ancestors 'self'");
  if (policy) headers.set("Content-Security-Policy", policy);
  response.writeHead(status, Object.fromEntries(headers));
  if (body) for await (const chunk of body) response.write(chunk);
  response.end();
}

/**
 * Returns the browser's host rules. They send requests for `*.SCHEME.localhost`, the host names of the program's own
 * URL schemes, to this process.
 */
export async function schemeRules(): Promise<string[]> {
  const port = server && (await server).port;
  return schemes.map((scheme) => `MAP *.${scheme}.localhost 127.0.0.1:${port}`);
}

/**
 * If an address has one of the program's own URL schemes, returns the `localhost` address that the browser uses for it.
 * Returns other texts unchanged.
 */
export function inBrowser(text: string): string {
  const scheme = schemes.find((name) => text.includes(`${name}://`));
  return scheme ? text.replace(new RegExp(`${scheme}://([^/]*)`), `http://$1.${scheme}.localhost`) : text;
}

export function inProgram(address: string): string {
  const [, host, scheme] = /^http:\/\/([^/]+)\.([^./]+)\.localhost(?=\/|$)/.exec(address) ?? [];
  return scheme && schemes.includes(scheme)
    ? address.replace(`http://${host}.${scheme}.localhost`, `${scheme}://${host}`)
    : address;
}

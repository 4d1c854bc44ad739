import { readFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import { join } from "node:path";
import type { CustomScheme, Protocol } from "electron";
import { listenOnLoopback } from "../loopback";

/** The document that holds a page below its window's menu bar. This file is bundled into `out/standins`. */
export const FRAME_PATH = "/.window";
const FRAME = join(import.meta.dirname, "..", "..", "standins", "electron", "window-frame.html");

type Handler = Parameters<Protocol["handle"]>[1];

const handlers = new Map<string, Handler>();
const schemes: string[] = [];
let server: ReturnType<typeof listenOnLoopback> | undefined;

/**
 * An installed browser knows no schemes but its own. So each of the program's has a host name in it that leads to this
 * process, below `localhost`, where pages have the rights of a secure site without a certificate.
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
  // The window's own frame is none for the program.
  const policy = headers.get("Content-Security-Policy")?.replace("frame-ancestors 'none'", "frame-ancestors 'self'");
  if (policy) headers.set("Content-Security-Policy", policy);
  response.writeHead(status, Object.fromEntries(headers));
  if (body) for await (const chunk of body) response.write(chunk);
  response.end();
}

/** The browser's rules by which it finds the schemes' hosts. */
export async function schemeRules(): Promise<string[]> {
  const port = server && (await server).port;
  return schemes.map((scheme) => `MAP *.${scheme}.localhost 127.0.0.1:${port}`);
}

/** The scheme's address as the browser knows it; every other text stays. */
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

import { createServer, type ServerResponse } from "node:http";
import type { CustomScheme, Protocol } from "electron";
import { listenOnLoopback } from "../loopback";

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
  const handler = handlers.get(new URL(address).protocol.slice(0, -1));
  if (!handler) throw new Error("net::ERR_UNKNOWN_URL_SCHEME");
  const { status, headers, body } = await handler(new Request(address));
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

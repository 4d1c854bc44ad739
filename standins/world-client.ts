import type { IncomingHttpHeaders } from "node:http";
import { Agent, request } from "node:https";
import { WebSocket } from "ws";
import type { World } from "./world";

export interface WorldReply {
  status: number;
  headers: IncomingHttpHeaders;
  text: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests read answers of every shape.
  json: any;
}

export interface WorldRequest {
  method?: string;
  headers?: Record<string, string>;
  /** Strings are sent unchanged, other values as JSON. */
  body?: unknown;
}

/** Sends a request to a simulated host, as the terminal does. Rejects if the connection breaks. */
export function ask(world: World, address: string, options: WorldRequest = {}): Promise<WorldReply> {
  const url = new URL(address);
  const body = typeof options.body === "string" ? options.body : JSON.stringify(options.body);
  return new Promise((resolve, reject) => {
    const sent = request(
      {
        host: "127.0.0.1",
        port: world.port,
        servername: url.hostname,
        ca: world.certificate.cert,
        path: url.pathname + url.search,
        method: options.method ?? "GET",
        headers: { Host: url.hostname, ...options.headers },
        agent: false,
      },
      (response) => {
        let text = "";
        response.setEncoding("utf8").on("data", (piece) => {
          text += piece;
        });
        response.on("error", reject);
        response.on("end", () => {
          const isJson = response.headers["content-type"]?.includes("json");
          const json = isJson ? JSON.parse(text) : null;
          resolve({ status: response.statusCode ?? 0, headers: response.headers, text, json });
        });
      },
    );
    sent.on("error", reject);
    sent.end(body);
  });
}

/** Opens a WebSocket to a simulated host. */
export function openSocket(world: World, address: string): WebSocket {
  const { hostname, pathname } = new URL(address);
  return new WebSocket(`wss://127.0.0.1:${world.port}${pathname}`, {
    agent: new Agent({ ca: world.certificate.cert, servername: hostname }),
    headers: { Host: hostname },
  });
}

/** Returns the globals of a browser page, so that a test can run the page's code without a page. */
export function pageGlobals(world: World): Record<"window" | "fetch" | "WebSocket", unknown> {
  const serverFetch = async ({ url }: { url: string }) => {
    const { status, json } = await ask(world, url, { headers: { Cookie: world.env.KESTROVA_WORLD_SESSION ?? "" } });
    return { status, ok: status === 200, data: json };
  };
  return {
    window: Object.assign(new EventTarget(), { terminal: { api: { fetch: serverFetch } } }),
    fetch: async (url: string) => {
      const { status, headers, text } = await ask(world, url);
      return new Response(text, { status, headers: headers as Record<string, string> });
    },
    WebSocket: Object.assign(
      function WebSocket(address: string) {
        return openSocket(world, address);
      },
      { OPEN: 1 },
    ),
  };
}

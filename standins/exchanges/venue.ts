import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";
import { type Answer, addressOf, answer, Faults } from "../http";
import type { HostHandler } from "../types";

/** What a venue's sockets do wrong while a field is set. */
export interface SocketFaults {
  /** Refuses every connection, also those of the REST routes. */
  refuse: boolean;
  /** Accepts a socket and closes it again. */
  closeAtOnce: boolean;
  /** Accepts sockets and subscriptions, and sends no data. */
  silent: boolean;
  noPong: boolean;
}

export interface Feeds {
  send(message: unknown): void;
  /** Ends with the socket. */
  onEnd(end: () => void): void;
}

export interface VenueParts {
  host: string;
  rest(path: string, query: URLSearchParams): Answer;
  /** A socket was opened at this path; answers what takes its messages. */
  open(path: string, socket: Feeds): ((message: string) => void) | undefined;
}

export interface Venue extends HostHandler {
  readonly sockets: SocketFaults;
  /** Makes a REST route fail. */
  fail: Faults["fail"];
  mend: Faults["mend"];
  /** Breaks every open socket; new ones are accepted. */
  dropSockets(): void;
}

/** The page runs from a file, so its origin is "null", and it reads the waiting time of refusals too. */
const CORS = { "Access-Control-Allow-Origin": "*", "Access-Control-Expose-Headers": "Retry-After" };

export function createVenue({ host, rest, open }: VenueParts): Venue {
  const faults = new Faults();
  const sockets: SocketFaults = { refuse: false, closeAtOnce: false, silent: false, noPong: false };
  const server = new WebSocketServer({ noServer: true });

  function accept(socket: WebSocket, path: string): void {
    if (sockets.closeAtOnce) return void socket.close();
    const ends: (() => void)[] = [];
    socket.on("close", () => {
      for (const end of ends) end();
    });
    socket.on("error", () => {});
    const take = open(path, {
      send: (message) => {
        if (!sockets.silent && socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
      },
      onEnd: (end) => ends.push(end),
    });
    socket.on("message", (data) => {
      const message = String(data);
      if (message !== "ping") take?.(message);
      else if (!sockets.noPong) socket.send("pong");
    });
  }

  return {
    hosts: [host],
    sockets,
    fail: (route, fault) => faults.fail(route, fault),
    mend: (route) => faults.mend(route),
    dropSockets() {
      for (const socket of server.clients) socket.terminate();
    },
    request(request: IncomingMessage, response: ServerResponse) {
      if (sockets.refuse) return void response.destroy();
      const { pathname, searchParams } = addressOf(request);
      return answer(request, response, faults, () => rest(pathname, searchParams), CORS);
    },
    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
      if (sockets.refuse) return void socket.destroy();
      server.handleUpgrade(request, socket, head, (opened) => accept(opened, addressOf(request).pathname));
    },
  };
}

export const isWholeNumber = (text: string | null): text is string => text !== null && /^\d{1,16}$/.test(text);

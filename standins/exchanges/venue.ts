import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";
import { type Answer, addressOf, answer, Faults } from "../http";
import type { HostHandler } from "../types";

/** How the sockets of an exchange fail. Each fault lasts as long as its field is true. */
export interface SocketFaults {
  /** True if all connections are refused, also those for REST requests. */
  refuse: boolean;
  /** True if new sockets are accepted and closed immediately. */
  closeAtOnce: boolean;
  /** True if sockets and subscriptions are accepted, but no data is sent. */
  silent: boolean;
}

export interface Feeds {
  send(message: unknown): void;
  /** Registers a function that is called when the socket closes. */
  onEnd(end: () => void): void;
}

export interface VenueParts {
  host: string;
  rest(path: string, query: URLSearchParams): Answer;
  /** Called when a client opens a socket. Returns a function that handles the client's messages. */
  open(path: string, socket: Feeds): ((message: string) => void) | undefined;
  /**
   * Returns the message that announces the end of a connection. Default: the exchange closes connections without a
   * message.
   */
  farewell?(): unknown;
}

/** The connection to a client, over a real WebSocket or directly within a test. */
export interface ClientConnection {
  send(text: string): void;
  close(): void;
}

export interface Venue extends HostHandler {
  readonly sockets: SocketFaults;
  /** Makes a REST route fail. */
  fail: Faults["fail"];
  mend: Faults["mend"];
  /** Closes all open sockets. New sockets are accepted. */
  dropSockets(): void;
  /**
   * Announces on all open sockets that they will be closed. Returns a function that closes these sockets, but not
   * sockets that were opened later.
   */
  announceUpgrade(): () => void;
  /** Drops the next message to each connected client. */
  loseMessage(): void;
  /** Returns the answer of a REST route without a network, for tests that simulate hours within a moment. */
  read(address: string): Answer;
  /**
   * Opens a socket without a network. Returns a function that takes the client's messages; undefined closes the socket.
   */
  connect(address: string, line: ClientConnection): (message: string | undefined) => void;
}

export function createVenue({ host, rest, open, farewell }: VenueParts): Venue {
  const faults = new Faults();
  const sockets: SocketFaults = { refuse: false, closeAtOnce: false, silent: false };
  const server = new WebSocketServer({ noServer: true });
  const lines = new Set<ClientConnection>();
  const losing = new Set<ClientConnection>();

  function connect(path: string, line: ClientConnection): (message: string | undefined) => void {
    const ends: (() => void)[] = [];
    lines.add(line);
    const take = open(path, {
      send: (message) => {
        if (sockets.silent || !lines.has(line) || losing.delete(line)) return;
        line.send(JSON.stringify(message));
      },
      onEnd: (end) => ends.push(end),
    });
    return (message) => {
      if (message === undefined) {
        lines.delete(line);
        losing.delete(line);
        for (const end of ends.splice(0)) end();
      } else if (message !== "ping") take?.(message);
      else line.send("pong");
    };
  }

  function accept(socket: WebSocket, path: string): void {
    if (sockets.closeAtOnce) return void socket.close();
    const take = connect(path, {
      send: (text) => socket.readyState === WebSocket.OPEN && socket.send(text),
      close: () => socket.terminate(),
    });
    socket.on("close", () => take(undefined));
    socket.on("error", () => {});
    socket.on("message", (data) => take(String(data)));
  }

  return {
    hosts: [host],
    sockets,
    fail: (route, fault) => faults.fail(route, fault),
    mend: (route) => faults.mend(route),
    dropSockets() {
      for (const line of lines) line.close();
    },
    announceUpgrade() {
      const leaving = [...lines];
      if (farewell) for (const line of leaving) line.send(JSON.stringify(farewell()));
      return () => {
        for (const line of leaving) line.close();
      };
    },
    loseMessage() {
      for (const line of lines) losing.add(line);
    },
    read(address) {
      const { pathname, searchParams } = new URL(address);
      return rest(pathname, searchParams);
    },
    connect: (address, line) => connect(new URL(address).pathname, line),
    request(request: IncomingMessage, response: ServerResponse) {
      if (sockets.refuse) return void response.destroy();
      const { pathname, searchParams } = addressOf(request);
      return answer(request, response, faults, () => rest(pathname, searchParams));
    },
    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
      if (sockets.refuse) return void socket.destroy();
      server.handleUpgrade(request, socket, head, (opened) => accept(opened, addressOf(request).pathname));
    },
  };
}

export const isWholeNumber = (text: string | null): text is string => text !== null && /^\d{1,16}$/.test(text);

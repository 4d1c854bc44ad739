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
  /** What it says on a socket that it is about to close; absent where it closes without a word. */
  farewell?(): unknown;
}

/** The client's end of a socket. */
export interface Line {
  send(text: string): void;
  close(): void;
}

export interface Venue extends HostHandler {
  readonly sockets: SocketFaults;
  /** Makes a REST route fail. */
  fail: Faults["fail"];
  mend: Faults["mend"];
  /** Breaks every open socket; new ones are accepted. */
  dropSockets(): void;
  /** Says farewell on every open socket, as before an upgrade. Answers what then closes them, but none that came since. */
  announceUpgrade(): () => void;
  /** The next data of every open socket never arrive. */
  loseMessage(): void;
  /** What a REST route answers, without a network: for tests that let hours pass in a moment. */
  read(address: string): Answer;
  /** The same for a socket. Answers what takes the client's messages, and undefined is its end. */
  connect(address: string, line: Line): (message: string | undefined) => void;
}

export function createVenue({ host, rest, open, farewell }: VenueParts): Venue {
  const faults = new Faults();
  const sockets: SocketFaults = { refuse: false, closeAtOnce: false, silent: false, noPong: false };
  const server = new WebSocketServer({ noServer: true });
  const lines = new Set<Line>();
  const losing = new Set<Line>();

  function connect(path: string, line: Line): (message: string | undefined) => void {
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
      else if (!sockets.noPong) line.send("pong");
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

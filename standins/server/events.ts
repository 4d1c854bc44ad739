import type { ServerResponse } from "node:http";
import type { Lateness } from "../lateness";
import type { Clock } from "../types";

/** An open stream of server-sent events. */
export interface EventStream {
  send(event: unknown): void;
  onEnd(end: () => void): void;
  end(): void;
}

export interface EventStreams {
  /** Opens a stream. With `beats`, the stream also sends heartbeats. */
  open(response: ServerResponse, options?: { beats: boolean }): EventStream;
  /** Closes all open streams. */
  drop(): void;
}

const HEARTBEAT_MS = 20_000;

export function createEventStreams(clock: Clock, late: Lateness): EventStreams {
  const responses = new Set<ServerResponse>();
  return {
    open(response, { beats } = { beats: false }) {
      response.writeHead(200, { "Content-Type": "text/event-stream", "Cache-Control": "no-store" });
      const write = (text: string) => response.write(`${text}\n\n`);
      response.flushHeaders();
      responses.add(response);
      const ends: (() => void)[] = [() => responses.delete(response)];
      if (beats) ends.push(clock.every(HEARTBEAT_MS, () => write(": heartbeat")));
      response.on("close", () => {
        for (const end of ends) end();
      });
      return {
        send: (event) => late.send(() => write(`data: ${JSON.stringify(event)}`)),
        onEnd: (end) => ends.push(end),
        end: () => response.end(),
      };
    },
    drop() {
      for (const response of responses) response.end();
    },
  };
}

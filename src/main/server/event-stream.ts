import { StringDecoder } from "node:string_decoder";
import type { IncomingMessage } from "electron";
import { steadyNow } from "../../page-api/steady-clock";
import { ALLOWED_API_HOSTS, APP_URL } from "../config";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { type SendRequest, sendRequest } from "./http-exchange";
import { cutRecords } from "./sse-records";

const WACHE_MS = 10_000;
/** If nothing arrives for longer than this, the connection counts as lost. The server sends a heartbeat every 20 s. */
const STILLE_MAX_MS = 60_000;

export interface StreamEvents {
  opened?(): void;
  record(record: unknown): void;
  /**
   * Called once, but not if the caller has ended the stream. "unreachable" means that the server didn't respond at all.
   */
  closed(why: "unreachable" | `http_${number}` | "verbindung_beendet"): void;
}

/**
 * Opens an event stream of the server, with the user's cookies. The page can't do this, because its requests have no
 * cookies. Returns a function that ends the stream, or null if the address isn't the server's.
 */
export function openStream(path: string, events: StreamEvents, send: SendRequest = sendRequest): (() => void) | null {
  const url = new URL(path, APP_URL);
  if (url.protocol !== "https:" || !ALLOWED_API_HOSTS.includes(url.hostname)) {
    warn("strom", "Ziel nicht erlaubt");
    return null;
  }
  let request: ReturnType<SendRequest> | undefined;
  let isAnswered = false;
  let isOver = false;
  let heardAt = steadyNow();

  const end = () => {
    if (isOver) return;
    isOver = true;
    clearInterval(watch);
    request?.abort();
  };
  /** Reports the end only once, although one request can cause several events: end, error, abort and a long silence. */
  const close = (why: Parameters<StreamEvents["closed"]>[0]) => {
    if (isOver) return;
    end();
    events.closed(why);
  };
  // Start the timer before the response, because the server may accept the request but never respond.
  const watch = setInterval(() => {
    if (steadyNow() - heardAt <= STILLE_MAX_MS) return;
    warn("strom", "zu lange still - baue neu auf");
    close("verbindung_beendet");
  }, WACHE_MS);

  const read = (response: IncomingMessage) => {
    heardAt = steadyNow();
    events.opened?.();
    let open = "";
    const decoder = new StringDecoder("utf8");
    response.on("data", (chunk) => {
      if (isOver) return;
      heardAt = steadyNow();
      const { records, rest } = cutRecords(open + decoder.write(chunk));
      open = rest;
      for (const record of records) if (!isOver) events.record(record);
    });
    const ended = () => close("verbindung_beendet");
    response.on("end", ended);
    response.on("error", ended);
    response.on("aborted", ended);
  };

  try {
    const headers = { Accept: "text/event-stream" };
    request = send({ url: url.href, headers, useSessionCookies: true, cache: "no-store" });
    request.on("response", (response) => {
      isAnswered = true;
      // An error event without a listener would throw in the main process.
      response.on("error", () => {});
      if (isOver) return;
      if (response.statusCode === 200) return read(response);
      warn("strom", `Antwort ${response.statusCode}`);
      close(`http_${response.statusCode}`);
    });
    request.on("error", (failure) => {
      // Once there is a response, the response's own events report the end.
      if (isOver || isAnswered) return;
      warn("strom", `Fehler: ${messageOf(failure)}`);
      close("unreachable");
    });
    request.end();
  } catch (failure) {
    warn("strom", "Start fehlgeschlagen", messageOf(failure));
    // Report the failure later, because the caller must first get the function that ends the stream.
    queueMicrotask(() => close("unreachable"));
  }
  return end;
}

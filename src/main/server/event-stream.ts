import { StringDecoder } from "node:string_decoder";
import type { IncomingMessage } from "electron";
import { steadyNow } from "../../page-api/steady-clock";
import { ALLOWED_API_HOSTS, APP_URL } from "../config";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { type SendRequest, sendRequest } from "./http-exchange";
import { cutRecords } from "./sse-records";

const WACHE_MS = 10_000;
/** The server sends a comment every 20 s. */
const STILLE_MAX_MS = 60_000;

export interface StreamEvents {
  opened?(): void;
  record(record: unknown): void;
  /** Once, and never after the stream was ended from here. "unreachable": no answer came at all. */
  closed(why: "unreachable" | `http_${number}` | "verbindung_beendet"): void;
}

/**
 * One connection to an event stream of the server, with the user's cookies, which the page's own requests would lack.
 * Answers how to end it; null for an address that is not the server's.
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
  /** An end, an error, an abort and a long silence may all come for one request. */
  const close = (why: Parameters<StreamEvents["closed"]>[0]) => {
    if (isOver) return;
    end();
    events.closed(why);
  };
  // From the request on: a server may also take it and never answer.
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
      // An error that nobody hears would end the host.
      response.on("error", () => {});
      if (isOver) return;
      if (response.statusCode === 200) return read(response);
      warn("strom", `Antwort ${response.statusCode}`);
      close(`http_${response.statusCode}`);
    });
    request.on("error", (failure) => {
      // Once there is an answer, its end reports.
      if (isOver || isAnswered) return;
      warn("strom", `Fehler: ${messageOf(failure)}`);
      close("unreachable");
    });
    request.end();
  } catch (failure) {
    warn("strom", "Start fehlgeschlagen", messageOf(failure));
    // Whoever opens the stream must have got its end first.
    queueMicrotask(() => close("unreachable"));
  }
  return end;
}

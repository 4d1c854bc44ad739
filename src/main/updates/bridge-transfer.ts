import { createWriteStream } from "node:fs";
import type { Readable } from "node:stream";
import { app } from "electron";
import { startLimit } from "../../page-api/limit";
import { discard } from "../patient-files";
import { exchange, headerOf, type SendRequest, sendRequest } from "../server/http-exchange";
import { NO_VERSION } from "./version-text";

const HTTP_TIMEOUT_MS = 20_000;
const DOWNLOAD_STALL_MS = 60_000;
export const DOWNLOAD_MAX_BYTES = 256 * 1024 * 1024;

/** Downloads a small file into memory. For an HTTP error, throws an error whose `code` is the HTTP status. */
export async function httpGetBuffer(url: string, maxBytes: number, send?: SendRequest): Promise<Buffer> {
  const headers = { "User-Agent": userAgent() };
  const answer = await exchange(
    { url, headers, cache: "no-store", timeoutMs: HTTP_TIMEOUT_MS, maxBytes, only200: true },
    send,
  );
  if (answer.failure) {
    const codes: Record<string, string> = { timeout: "http_timeout", too_large: "response_too_large" };
    throw new Error(codes[answer.failure] ?? (answer.message || "net_unavailable"));
  }
  if (answer.status === 200) return answer.body;
  throw httpError(answer.status, answer.status === 404 ? "not_found" : undefined);
}

/**
 * Downloads a package to a file. There is no time limit as long as data arrives. After a failure, the file is deleted.
 */
export function httpDownloadToFile(
  url: string,
  path: string,
  expectedSize: number,
  onPercent: (percent: number) => void,
  send: SendRequest = sendRequest,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = send({ url, headers: { "User-Agent": userAgent() }, cache: "no-store" });
    let file: ReturnType<typeof createWriteStream> | null = null;
    let settled = false;
    let received = 0;

    const fail = (failure: Error) => {
      if (settled) return;
      settled = true;
      stall.end();
      request.abort();
      // Delete the file after it is closed, because Windows can't delete an open file.
      const cleanUp = () => void discard(path).then(() => reject(failure));
      if (!file || file.closed) cleanUp();
      else file.once("close", cleanUp).destroy();
    };
    const stall = restartable(DOWNLOAD_STALL_MS, () => fail(new Error("download_stalled")));

    request.on("response", (response) => {
      response.on("error", fail);
      response.on("aborted", () => fail(new Error("download_aborted")));
      if (settled) return;
      if (response.statusCode !== 200) return fail(httpError(response.statusCode));
      const announced = Number.parseInt(headerOf(response.headers, "content-length"), 10);
      if (!Number.isNaN(announced) && announced !== expectedSize) return fail(new Error("content_length_mismatch"));

      const output = createWriteStream(path);
      file = output;
      output.on("error", fail);
      // Electron's response is a readable stream, although its type doesn't say so.
      const body = response as unknown as Readable;
      output.on("drain", () => body.resume());
      response.on("data", (chunk) => {
        if (settled) return;
        stall.restart();
        received += chunk.length;
        if (received > DOWNLOAD_MAX_BYTES) return fail(new Error("download_too_large"));
        onPercent(Math.min(100, Math.round((received / expectedSize) * 100)));
        if (!output.write(chunk)) body.pause();
      });
      response.on("end", () => {
        if (settled) return;
        // All data has arrived, so a slow disk must not count as a stalled download.
        stall.end();
        output.end();
        output.once("close", () => {
          if (settled) return;
          settled = true;
          resolve();
        });
      });
    });
    request.on("error", fail);
    request.end();
  });
}

function restartable(ms: number, callback: () => void) {
  let end = startLimit(ms, callback);
  return {
    restart() {
      end();
      end = startLimit(ms, callback);
    },
    end: () => end(),
  };
}

const httpError = (status: number, message = `http_${status}`) => Object.assign(new Error(message), { code: status });

const userAgent = () => `BrantelTerminal/${ownVersion()} (${process.platform}; bridge-updater)`;

export function ownVersion(): string {
  try {
    return app.getVersion();
  } catch {
    return NO_VERSION;
  }
}

import type { EventEmitter } from "node:events";
import { emitCancellable } from "./app";
import type { BrowserPage } from "./chromium";
import { inProgram } from "./protocol";
import { headersByHost, heldAnswers } from "./web-request";

/**
 * Lets the host refuse where a page leads its window: "will-navigate" for what the page itself starts, "will-redirect"
 * for every further stop, also of a frame inside. What the host loads needs no leave. And lets it change the headers
 * that come back.
 */
export async function guardPage(
  contents: EventEmitter & {
    getURL(): string;
    frame: { holdsPage(frameId: string): boolean };
    navigate(address: string): Promise<unknown>;
  },
  { targetId, session }: BrowserPage,
  hostLoads: () => string,
): Promise<void> {
  session.on("Fetch.requestPaused", (paused) => {
    const { requestId, frameId, request, redirectedRequestId, responseStatusCode, responseErrorReason } = paused;
    const isMainFrame = contents.frame.holdsPage(frameId);
    if (responseStatusCode !== undefined || responseErrorReason !== undefined) {
      const frame = { url: isMainFrame ? contents.getURL() : "", parent: isMainFrame ? null : ({} as never) };
      const responseHeaders = headersByHost(paused, frame);
      const changed = responseHeaders && { responseCode: responseStatusCode, responseHeaders };
      session.send("Fetch.continueResponse", { requestId, ...changed }).catch(() => {});
      return;
    }
    const url = inProgram(request.url) + (request.urlFragment ?? "");
    const asks = redirectedRequestId !== undefined || (isMainFrame && !sameAddress(url, hostLoads()));
    const name = redirectedRequestId ? "will-redirect" : "will-navigate";
    const allowed = !asks || emitCancellable(contents, name, { url, isMainFrame });
    // Below a menu bar there is room for the program's own pages; others take the whole window.
    const leavesBar = allowed && isMainFrame && frameId !== targetId && url.startsWith("http");
    if (leavesBar) contents.navigate(url).catch(() => {});
    const answer =
      allowed && !leavesBar
        ? session.send("Fetch.continueRequest", { requestId })
        : session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    answer.catch(() => {});
  });
  await session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }, ...heldAnswers()] });
}

const sameAddress = (one: string, other: string) => URL.parse(one)?.href === URL.parse(other)?.href;

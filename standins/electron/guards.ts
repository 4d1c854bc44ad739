import type { EventEmitter } from "node:events";
import { emitCancellable } from "./app";
import type { BrowserPage } from "./chromium";
import { inProgram } from "./protocol";

/**
 * Lets the host refuse where a page leads its window: "will-navigate" for what the page itself starts, "will-redirect"
 * for every further stop. What the host loads needs no leave.
 */
export async function guardNavigation(
  contents: EventEmitter,
  { targetId, session }: BrowserPage,
  hostLoads: () => string,
): Promise<void> {
  session.on("Fetch.requestPaused", ({ requestId, frameId, request, redirectedRequestId }) => {
    const url = inProgram(request.url) + (request.urlFragment ?? "");
    const asks = frameId === targetId && (redirectedRequestId !== undefined || !sameAddress(url, hostLoads()));
    const name = redirectedRequestId ? "will-redirect" : "will-navigate";
    const allowed = !asks || emitCancellable(contents, name, { url, isMainFrame: true });
    const answer = allowed
      ? session.send("Fetch.continueRequest", { requestId })
      : session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    answer.catch(() => {});
  });
  await session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
}

const sameAddress = (one: string, other: string) => URL.parse(one)?.href === URL.parse(other)?.href;

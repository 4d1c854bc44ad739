import type { EventEmitter } from "node:events";
import type { BrowserPage } from "./chromium";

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
    const url = request.url + (request.urlFragment ?? "");
    const asks = frameId === targetId && (redirectedRequestId !== undefined || !sameAddress(url, hostLoads()));
    const allowed = !asks || askHost(contents, redirectedRequestId ? "will-redirect" : "will-navigate", url);
    const answer = allowed
      ? session.send("Fetch.continueRequest", { requestId })
      : session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    answer.catch(() => {});
  });
  await session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
}

function askHost(contents: EventEmitter, name: string, url: string): boolean {
  let allowed = true;
  const preventDefault = () => {
    allowed = false;
  };
  contents.emit(name, { url, isMainFrame: true, preventDefault }, url);
  return allowed;
}

const sameAddress = (one: string, other: string) => URL.parse(one)?.href === URL.parse(other)?.href;

import type { EventEmitter } from "node:events";
import { emitCancellable } from "./app";
import type { BrowserPage } from "./chromium";
import { inProgram } from "./protocol";
import { headersByHost, heldAnswers } from "./web-request";

/**
 * Lets the main process reject navigation in a page, and change the headers of answers. Emits "will-navigate" if the
 * page itself starts the navigation, and "will-redirect" for each redirect, also in frames. Addresses that the main
 * process loads aren't checked.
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
    // Only the program's own pages are shown below the menu bar. Other pages are loaded into the whole window.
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

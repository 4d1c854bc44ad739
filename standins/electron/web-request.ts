import type {
  HeadersReceivedResponse,
  OnHeadersReceivedListenerDetails,
  WebFrameMain,
  WebRequestFilter,
} from "electron";

type Listener = (details: OnHeadersReceivedListenerDetails, answer: (wanted: HeadersReceivedResponse) => void) => void;
type Header = { name: string; value: string };

/** An answer that the browser holds back until the main process has seen its headers. */
interface HeldAnswer {
  request: { url: string; method: string };
  responseStatusCode?: number;
  responseHeaders?: Header[];
}

let filter: WebRequestFilter = { urls: [], types: [] };
let listener: Listener | undefined;

export const webRequest = {
  /** Applies only to pages that are opened afterwards, and only to requests by `fetch` or XMLHttpRequest. */
  onHeadersReceived(wanted: WebRequestFilter, given: Listener): void {
    filter = wanted;
    listener = given;
  },
};

/** Returns URL patterns. The browser holds back matching answers, so that the main process can change their headers. */
export const heldAnswers = () =>
  (filter.types?.includes("xhr") ? filter.urls : []).flatMap((urlPattern) =>
    (["XHR", "Fetch"] as const).map((resourceType) => ({
      urlPattern,
      resourceType,
      requestStage: "Response" as const,
    })),
  );

/**
 * Returns the headers that the main process wants instead of the received ones. Returns undefined if it changes
 * nothing.
 */
export function headersByHost(
  { request, responseStatusCode: statusCode, responseHeaders: held = [] }: HeldAnswer,
  frame: Pick<WebFrameMain, "url" | "parent">,
): Header[] | undefined {
  const received: Record<string, string[]> = {};
  for (const { name, value } of held) received[name] = [...(received[name] ?? []), value];
  let wanted: Record<string, string | string[]> | undefined;
  const { url, method } = request;
  listener?.({ url, method, statusCode, frame, responseHeaders: received } as never, ({ responseHeaders }) => {
    wanted = responseHeaders;
  });
  return (
    wanted && Object.entries(wanted).flatMap(([name, values]) => [values].flat().map((value) => ({ name, value })))
  );
}

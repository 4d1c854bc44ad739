import type {
  HeadersReceivedResponse,
  OnHeadersReceivedListenerDetails,
  WebFrameMain,
  WebRequestFilter,
} from "electron";

type Listener = (details: OnHeadersReceivedListenerDetails, answer: (wanted: HeadersReceivedResponse) => void) => void;
type Header = { name: string; value: string };

/** An answer that the browser holds back. */
interface HeldAnswer {
  request: { url: string; method: string };
  responseStatusCode?: number;
  responseHeaders?: Header[];
}

let filter: WebRequestFilter = { urls: [], types: [] };
let listener: Listener | undefined;

export const webRequest = {
  /** Holds for pages that are opened from then on, and for what they fetch: nothing else is asked for here. */
  onHeadersReceived(wanted: WebRequestFilter, given: Listener): void {
    filter = wanted;
    listener = given;
  },
};

/** What the browser has to hold back until the host has seen its headers. */
export const heldAnswers = () =>
  (filter.types?.includes("xhr") ? filter.urls : []).flatMap((urlPattern) =>
    (["XHR", "Fetch"] as const).map((resourceType) => ({
      urlPattern,
      resourceType,
      requestStage: "Response" as const,
    })),
  );

/** The headers that the host wants in place of the answer's own; undefined when it leaves them alone. */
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

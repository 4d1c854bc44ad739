import { HOSTS } from "../../page-api/hosts";

const EXCHANGES = {
  rest: [HOSTS.binanceRest, HOSTS.bitgetRest, HOSTS.okxRest],
  streams: [HOSTS.binanceStream, HOSTS.bitgetStream, HOSTS.okxStream],
};

/**
 * What the page may load and reach, should foreign script ever get into it. The server is reached through the host alone.
 * The page's own code comes from its own files; the dock, the dialogs and the charts set styles as they go.
 */
export const PAGE_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self'",
  `connect-src ${[
    "'self'",
    ...EXCHANGES.rest.map((host) => `https://${host}`),
    ...EXCHANGES.streams.map((host) => `wss://${host}`),
  ].join(" ")}`,
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

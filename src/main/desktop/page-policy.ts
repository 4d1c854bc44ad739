import { HOSTS, SERVER_ORIGINS } from "../../page-api/hosts";

const EXCHANGES = {
  rest: [HOSTS.binanceRest, HOSTS.bitgetRest, HOSTS.okxRest],
  streams: [HOSTS.binanceStream, HOSTS.bitgetStream, HOSTS.okxStream],
};

/**
 * What the page may load and reach, should foreign script ever get into it. Its own code comes from its own files; the
 * dock, the dialogs and the charts set styles as they go.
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
    // The server's stream of prices is the one route that the page opens itself.
    ...SERVER_ORIGINS,
  ].join(" ")}`,
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

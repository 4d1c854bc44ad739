import { EXCHANGE_HOSTS } from "../../page-api/hosts";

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
    ...EXCHANGE_HOSTS.rest.map((host) => `https://${host}`),
    ...EXCHANGE_HOSTS.streams.map((host) => `wss://${host}`),
  ].join(" ")}`,
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

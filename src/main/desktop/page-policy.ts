import { EXCHANGE_HOSTS } from "../../page-api/hosts";

/**
 * Limits what the page may load and which hosts it may contact, in case a foreign script gets into the page. The server
 * isn't on the list, because only the main process contacts the server. Inline styles are allowed, because the
 * libraries for panels, dialogs and charts need them.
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

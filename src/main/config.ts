import { join } from "node:path";
import { app } from "electron";
import { DEFAULT_SERVER_ORIGIN, HOSTS, SERVER_HOSTS, SERVER_ORIGINS } from "../page-api/hosts";

export const UPDATE_HOSTS: readonly string[] = [`updates.${HOSTS.productDomain}`, `updates.${HOSTS.makerDomain}`];
const [MAIN_FEED, FALLBACK_FEED] = UPDATE_HOSTS.map((host) => `https://${host}/`) as [string, string];

/** The origin of the server, without a trailing slash. */
export const APP_URL = validAppUrl(process.env.BRANTEL_APP_URL);
/** The update feed as configured, but not checked. Use `UPDATES_URLS` for requests. */
export const UPDATES_URL = process.env.BRANTEL_UPDATES_URL || MAIN_FEED;
export const UPDATES_URLS: readonly string[] = updateFeeds(UPDATES_URL);

export const BRIDGE_STATUS_PATH = "/api/bridge/status";
export const LOGIN_PATH = "/login";
export const NEW_PASSWORD_PATH = "/forgot-password";

export const ALLOWED_API_HOSTS = SERVER_HOSTS;
export const ALLOWED_NAVIGATION_HOSTS: readonly string[] = [
  ...SERVER_HOSTS,
  ...[HOSTS.productDomain, HOSTS.makerDomain].flatMap((domain) => [`bridge.${domain}`, `updates.${domain}`]),
];
export const AUTH_PROVIDER_HOSTS: readonly string[] = [
  "accounts.google.com",
  "oauth2.googleapis.com",
  "appleid.apple.com",
  "github.com",
];
/** This sign-in provider often refuses sign-ins in a program's own window, and wants a browser instead. */
export const DOUBTFUL_PROVIDER = "accounts.google.com";

export const SUPPORT_ADDRESS = `support@${HOSTS.productDomain}`;
/** The licence of the chart library requires this notice and link, because the charts hide the library's logo. */
export const ABOUT = {
  rights: "© 2026 Brantel",
  chartKit: ["TradingView Lightweight Charts™", "Copyright © 2025 TradingView, Inc."],
  chartKitSite: "https://www.tradingview.com/",
  chartKitSiteName: "tradingview.com",
};

export const STATUSBAR_POLL_INTERVAL_MS = 5_000;
export const UPDATE_CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000;

/** True in a packaged build. Outside Electron, for example in unit tests, `app` is undefined. */
export const IS_PACKAGED = app?.isPackaged ?? false;
/** Never true in a packaged build, so that no environment variable can switch off its security. */
export const IS_DEV = !IS_PACKAGED && (process.env.NODE_ENV === "development" || Boolean(process.env.BRANTEL_DEV));
export const IS_PRODUCTION = !IS_DEV;

/** In the build, the main process's file lies two levels below the application folder, as this source file does. */
const APP_FOLDER = join(import.meta.dirname, "..", "..");
export const PAGE_FOLDER = join(APP_FOLDER, "dist");
/** The page's stored data belongs to this origin, so never change the origin. */
export const PAGE_ORIGIN = "kestrova://terminal";
export const RENDERER_DEV_URL = "http://127.0.0.1:5173/";
/** The address of the only page that may use the page API. */
export const PAGE_URL = IS_DEV ? RENDERER_DEV_URL : `${PAGE_ORIGIN}/index.html`;
export const PAGE_SCRIPT = join(APP_FOLDER, "out", "page-api", "shell.cjs");
export const ASSETS_FOLDER = join(APP_FOLDER, "src", "main", "assets");
export const WINDOW_ICON = join(ASSETS_FOLDER, process.platform === "win32" ? "icon.ico" : "icon.png");

/** Returns the server's origin. Accepts only allowed origins, because users enter their password on this server. */
export function validAppUrl(text: string | undefined): string {
  const url = text ? bareUrl(text) : null;
  return url && url.pathname === "/" && SERVER_ORIGINS.includes(url.origin) ? url.origin : DEFAULT_SERVER_ORIGIN;
}

export function updateFeeds(main: string): string[] {
  const feeds = [main, FALLBACK_FEED].map(validUpdatesUrl);
  return [...new Set(feeds.filter((feed) => feed !== null))];
}

function validUpdatesUrl(text: string): string | null {
  const url = bareUrl(text);
  if (url?.protocol !== "https:" || !UPDATE_HOSTS.includes(url.host)) return null;
  if (!url.pathname.endsWith("/")) url.pathname += "/";
  return url.href;
}

/** Parses an address. Returns null if the address is invalid or contains credentials, a query or a fragment. */
function bareUrl(text: string): URL | null {
  const url = URL.canParse(text) ? new URL(text) : null;
  return url && !url.username && !url.password && !url.search && !url.hash ? url : null;
}

import { EXPLORER_HOST, HOSTS } from "../../page-api/hosts";
import { ALLOWED_NAVIGATION_HOSTS } from "../config";

const ALLOWED_EXTERNAL_HOSTS = new Set([...ALLOWED_NAVIGATION_HOSTS, EXPLORER_HOST, `www.${EXPLORER_HOST}`]);
const SUPPORT_MAIL_SUFFIXES = [`@${HOSTS.makerDomain}`, `@${HOSTS.productDomain}`];

/** Returns true if the page may open the address outside the program: support mail, or a page of a known site. */
export function isExternalLink(address: unknown): address is string {
  if (typeof address !== "string" || !URL.canParse(address)) return false;
  const url = new URL(address);
  if (url.protocol === "mailto:") {
    const recipients = url.pathname.toLowerCase();
    return SUPPORT_MAIL_SUFFIXES.some((suffix) => recipients.endsWith(suffix));
  }
  return url.protocol === "https:" && ALLOWED_EXTERNAL_HOSTS.has(url.host);
}

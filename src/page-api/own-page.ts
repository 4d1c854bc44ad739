/** Only the program's own page gets `window.terminal`. The main process refuses requests from any other page. */

export const PAGE_SWITCH = "--kestrova-page=";

/** Returns true if the address is that of the program's page. Query and fragment don't matter. */
export function isOwnPage(address: string, page: string): boolean {
  const own = placeOf(page);
  return own !== null && placeOf(address) === own;
}

/**
 * Returns the address without query and fragment, or null if the address is invalid. Doesn't use `url.origin`, because
 * Node.js returns "null" for the program's own protocol.
 */
function placeOf(address: string): string | null {
  const url = URL.parse(address);
  return url && `${url.protocol}//${url.host}${url.pathname}`;
}

/** The id of the HTML element into which the main process writes its copy of the page's localStorage. */
export const KEPT_ELEMENT = "kept";

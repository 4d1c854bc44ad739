/** The program's own page: the only document that gets `terminal` and that the host answers. */

export const PAGE_SWITCH = "--kestrova-page=";

/** Whether an address leads to the page's document, whatever its query or fragment. */
export function isOwnPage(address: string, page: string): boolean {
  const own = placeOf(page);
  return own !== null && placeOf(address) === own;
}

/** Not the origin: the address of a shell's own protocol has none outside of the browser. */
function placeOf(address: string): string | null {
  const url = URL.parse(address);
  return url && `${url.protocol}//${url.host}${url.pathname}`;
}

/** In the document of the program's page: what the host has kept for it. */
export const KEPT_ELEMENT = "kept";

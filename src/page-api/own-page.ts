/** The program's own page: the only document that gets `terminal` and that the host answers. */

export const PAGE_SWITCH = "--kestrova-page=";

/** Whether an address leads to the page's document, whatever its query or fragment. */
export function isOwnPage(address: string, page: string): boolean {
  const own = placeOf(page);
  return own !== null && placeOf(address) === own;
}

export function isInFolderOf(address: string, page: string): boolean {
  const folder = placeOf(new URL(".", page).href);
  return folder !== null && (placeOf(address)?.startsWith(folder) ?? false);
}

/** Node and Chromium escape a file's path differently, so escapes are compared decoded. */
function placeOf(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  try {
    return `${url.protocol}//${url.host}${decodeURI(url.pathname)}`;
  } catch {
    return null;
  }
}

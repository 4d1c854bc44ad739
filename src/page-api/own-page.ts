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

/** Node and Chromium escape a file's path differently, and only Chromium writes a drive's letter large. */
function placeOf(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  try {
    const path = decodeURI(url.pathname).replace(/^\/[a-z]:/, (drive) => drive.toUpperCase());
    return `${url.protocol}//${url.host}${path}`;
  } catch {
    return null;
  }
}

import { shell } from "electron";

/** Opens an address in the system's browser or mail program. Does nothing if there is no such program. */
export function openOutside(address: string): void {
  shell.openExternal(address).catch(() => {});
}

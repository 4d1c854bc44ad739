import { shell } from "electron";

/** Hands an address to the system's browser or mail program. Where there is none, nothing happens. */
export function openOutside(address: string): void {
  shell.openExternal(address).catch(() => {});
}

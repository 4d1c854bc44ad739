import { EventEmitter } from "node:events";
import { createRequire } from "node:module";

/**
 * Replaces the system's updater, which isn't used here. The update framework only emits an event on it before a quit.
 */
export const autoUpdater = new EventEmitter();

/** Makes the update framework work in this unpackaged program. Its settings are in the file at `updateConfigPath`. */
export function allowUpdates(updateConfigPath: string): void {
  const framework = createRequire(import.meta.url)("electron-updater") as typeof import("electron-updater");
  Object.assign(framework.autoUpdater, { forceDevUpdateConfig: true, updateConfigPath });
}

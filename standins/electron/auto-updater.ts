import { EventEmitter } from "node:events";
import { createRequire } from "node:module";

/** The system's own updater. Where the update framework installs by itself, it only announces the quit here. */
export const autoUpdater = new EventEmitter();

/** Lets the update framework serve this unpackaged program like an installed one; the file holds its settings. */
export function allowUpdates(updateConfigPath: string): void {
  const framework = createRequire(import.meta.url)("electron-updater") as typeof import("electron-updater");
  Object.assign(framework.autoUpdater, { forceDevUpdateConfig: true, updateConfigPath });
}

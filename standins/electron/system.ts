import { EventEmitter } from "node:events";
import type { NativeTheme } from "electron";

/** Nothing here is drawn by the system, and it tells nobody of its own end. */
export const nativeTheme: Pick<NativeTheme, "themeSource"> = { themeSource: "system" };
export const powerMonitor = new EventEmitter();

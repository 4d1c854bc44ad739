import { EventEmitter } from "node:events";
import type { NativeTheme } from "electron";

/** `themeSource` has no effect, because the system draws nothing here. */
export const nativeTheme: Pick<NativeTheme, "themeSource"> = { themeSource: "system" };
/** Never emits an event by itself. */
export const powerMonitor = new EventEmitter();

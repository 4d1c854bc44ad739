import { spawn } from "node:child_process";
import type { Dialog, MessageBoxOptions, MessageBoxReturnValue, Shell } from "electron";
import type { BrowserWindow } from "./browser-window";
import { IS_DECORATED, SETTINGS } from "./settings";

/** What the host asked the system to open, and the boxes it showed, oldest first. */
export const opened: string[] = [];
export const boxes: MessageBoxOptions[] = [];
/** The buttons that a test will press in the next boxes. */
export const nextAnswers: number[] = [];

/** Only a user in front of a screen wants another program to come up. */
function open(target: string): void {
  opened.push(target);
  if (SETTINGS.headless) return;
  const opener = { darwin: "open", win32: "explorer" }[process.platform as string] ?? "xdg-open";
  spawn(opener, [target], { stdio: "ignore", detached: true })
    .on("error", () => {})
    .unref();
}

export const shell = {
  async openExternal(address) {
    open(address);
  },
  async openPath(path) {
    open(path);
    return "";
  },
} satisfies Pick<Shell, "openExternal" | "openPath">;

export const dialog = {
  async showMessageBox(...args: unknown[]): Promise<MessageBoxReturnValue> {
    const options = args.at(-1) as MessageBoxOptions;
    boxes.push(options);
    // One that the host may withdraw tells of a page that hangs. That couldn't show it, and the browser asks by itself.
    const isShown = IS_DECORATED && args.length > 1 && !options.signal;
    const ask = async () => (isShown ? (args[0] as BrowserWindow).webContents.showBox(options) : undefined);
    return { response: nextAnswers.shift() ?? (await ask()) ?? options.cancelId ?? 0, checkboxChecked: false };
  },
} satisfies Pick<Dialog, "showMessageBox">;

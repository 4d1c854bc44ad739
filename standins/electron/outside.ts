import { spawn } from "node:child_process";
import type { Dialog, MessageBoxOptions, MessageBoxReturnValue, Shell } from "electron";
import type { BrowserWindow } from "./browser-window";
import { IS_DECORATED, SETTINGS } from "./settings";

/** What the host asked the system to open, and the boxes it showed, oldest first. */
export const opened: string[] = [];
export const boxes: MessageBoxOptions[] = [];
/** The boxes that wait for a button, and the buttons that wait for a box. */
const openBoxes = new Set<(button: number) => void>();
const presses: number[] = [];

/** Presses a button in the box that stands open, else in the next one. */
export function pressInBox(button: number): void {
  const [press] = openBoxes;
  if (press) press(button);
  else presses.push(button);
}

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
  /** Stands open until its button is pressed or the host takes it back. */
  async showMessageBox(...args: unknown[]): Promise<MessageBoxReturnValue> {
    const options = args.at(-1) as MessageBoxOptions;
    boxes.push(options);
    const { cancelId = 0, signal } = options;
    const response = await new Promise<number>((resolve) => {
      const press = (button: number) => {
        openBoxes.delete(press);
        resolve(button);
      };
      const cancel = () => press(cancelId);
      openBoxes.add(press);
      signal?.addEventListener("abort", cancel);
      const pressed = presses.shift();
      if (pressed !== undefined) press(pressed);
      // One that the host may withdraw tells of a page that hangs. That couldn't show it, and the browser asks by itself.
      else if (IS_DECORATED && args.length > 1 && !signal)
        void (args[0] as BrowserWindow).webContents
          .showBox(options)
          .then((button) => press(button ?? cancelId), cancel);
      else if (!SETTINGS.headless) cancel();
    });
    return { response, checkboxChecked: false };
  },
} satisfies Pick<Dialog, "showMessageBox">;

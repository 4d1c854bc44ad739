import { spawn } from "node:child_process";
import type { Dialog, MessageBoxOptions, MessageBoxReturnValue, Shell } from "electron";
import type { BrowserWindow } from "./browser-window";
import { IS_DECORATED, SETTINGS } from "./settings";

/** The addresses and files that the main process has opened, and the message boxes that it has shown, oldest first. */
export const opened: string[] = [];
export const boxes: MessageBoxOptions[] = [];
/**
 * For each open message box, `openBoxes` contains a function that presses one of the box's buttons. `presses` contains
 * the buttons to press in the next boxes.
 */
const openBoxes = new Set<(button: number) => void>();
const presses: number[] = [];

/** Presses a button in the open message box. If no box is open, presses the button in the next one. */
export function pressInBox(button: number): void {
  const [press] = openBoxes;
  if (press) press(button);
  else presses.push(button);
}

/** Opens an address or a file with the system's default program. Without a screen, only remembers the address. */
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
  /** Resolves when a button is pressed, or when the main process withdraws the box through `signal`. */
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
      // A box with a `signal` reports a page that hangs. Don't show it, because a hanging page can't draw a box, and
      // the browser reports the hang itself.
      else if (IS_DECORATED && args.length > 1 && !signal)
        void (args[0] as BrowserWindow).webContents
          .showBox(options)
          .then((button) => press(button ?? cancelId), cancel);
      else if (!SETTINGS.headless) cancel();
    });
    return { response, checkboxChecked: false };
  },
} satisfies Pick<Dialog, "showMessageBox">;

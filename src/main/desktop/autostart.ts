import { app } from "electron";

const APP_NAME = "BrantelTerminal";
const SWITCH = "--autostart";
const ITEM = { name: APP_NAME, args: [SWITCH] };

const isOffered = () => process.platform === "win32" || process.platform === "darwin";

export function isEnabled(): boolean {
  if (!isOffered()) return false;
  const { openAtLogin, launchItems } = app.getLoginItemSettings({ args: ITEM.args });
  // On Windows `openAtLogin` looks only for an item under the program's own id, and ours has a name.
  return openAtLogin || Boolean(launchItems?.some(({ name, enabled }) => name === APP_NAME && enabled));
}

/** Whether the system took the change. */
export function setEnabled(enabled: boolean): boolean {
  if (!isOffered()) return false;
  app.setLoginItemSettings({ ...ITEM, openAtLogin: enabled });
  return isEnabled() === enabled;
}

/** The arguments of this start, without the one that hides the window. */
export const argumentsOfUser = (): string[] => process.argv.slice(1).filter((argument) => argument !== SWITCH);

export function launchedFromAutostart(argv: readonly string[] = process.argv): boolean {
  // macOS passes no arguments to its login items.
  return argv.includes(SWITCH) || (process.platform === "darwin" && app.getLoginItemSettings().wasOpenedAtLogin);
}

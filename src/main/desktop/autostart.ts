import { app } from "electron";

const APP_NAME = "BrantelTerminal";
const SWITCH = "--autostart";
const ITEM = { name: APP_NAME, args: [SWITCH] };

const isOffered = () => process.platform === "win32" || process.platform === "darwin";

export function isEnabled(): boolean {
  if (!isOffered()) return false;
  const { openAtLogin, launchItems } = app.getLoginItemSettings({ args: ITEM.args });
  // On Windows, `openAtLogin` only finds an item that is named after the program's id, but this item has its own name.
  return openAtLogin || Boolean(launchItems?.some(({ name, enabled }) => name === APP_NAME && enabled));
}

/** Switches the start at login on or off. Returns true if the system has applied the change. */
export function setEnabled(enabled: boolean): boolean {
  if (!isOffered()) return false;
  app.setLoginItemSettings({ ...ITEM, openAtLogin: enabled });
  return isEnabled() === enabled;
}

/** Returns the arguments of this start without the switch that hides the window. */
export const argumentsOfUser = (): string[] => process.argv.slice(1).filter((argument) => argument !== SWITCH);

export function launchedFromAutostart(argv: readonly string[] = process.argv): boolean {
  // macOS passes no arguments to programs that start at the login, so ask the system there.
  return argv.includes(SWITCH) || (process.platform === "darwin" && app.getLoginItemSettings().wasOpenedAtLogin);
}

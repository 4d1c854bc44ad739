import { contextBridge, ipcRenderer } from "electron";
import { createTerminal } from "./create-terminal";
import { isOwnPage, PAGE_SWITCH } from "./own-page";

// The window may leave the program's page for a sign-in site. That site must not get `terminal`.
const page = process.argv.find((arg) => arg.startsWith(PAGE_SWITCH))?.slice(PAGE_SWITCH.length);
if (page && isOwnPage(location.href, page)) {
  contextBridge.exposeInMainWorld("terminal", createTerminal(ipcRenderer, process.argv, process.platform));
}

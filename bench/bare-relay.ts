import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type LaunchOptions, Terminal } from "../e2e/terminal";

const PROGRAM = `
const { spawn } = require("node:child_process");
const { createInterface } = require("node:readline");
const { app, BrowserWindow, ipcMain } = require("electron");
app.setPath("userData", process.env.BRANTEL_USERDATA);
app.requestSingleInstanceLock();
app.on("ready", () => {
  const window = new BrowserWindow({ width: 1480, height: 900, webPreferences: { preload: __dirname + "/page.cjs" } });
  const bridge = spawn(process.env.KESTROVA_LOCAL_NODE, [process.env.BRANTEL_BRIDGE_PATH], { stdio: ["pipe", "pipe", "ignore"] });
  const waiting = new Map();
  createInterface({ input: bridge.stdout }).on("line", (line) => {
    const { id, result, method, params } = JSON.parse(line);
    if (method === "event.tick") window.webContents.send("tick", params);
    waiting.get(id)?.({ ok: true, result });
  });
  ipcMain.handle("history", (_event, params) => new Promise((resolve) => {
    const id = String(waiting.size);
    waiting.set(id, resolve);
    bridge.stdin.write(JSON.stringify({ jsonrpc: "2.0", id, method: "history", params }) + "\\n");
  }));
  window.loadFile(__dirname + "/index.html");
});
`;
const PAGE_SCRIPT = `
const { contextBridge, ipcRenderer } = require("electron");
const onTick = (callback) => {
  const listener = (_event, tick) => callback(tick);
  ipcRenderer.on("tick", listener);
  return () => void ipcRenderer.removeListener("tick", listener);
};
const history = (params) => ipcRenderer.invoke("history", params);
contextBridge.exposeInMainWorld("terminal", { bridge: { onTick, history } });
`;

/**
 * Runs the same measurement in the terminal and in the smallest program that forwards the bridge's messages to a page.
 * The difference is what the terminal adds.
 */
export async function besideBareRelay<T>(
  options: LaunchOptions,
  measure: (terminal: Terminal) => Promise<T>,
): Promise<{ value: T; baseline: T }> {
  const folder = mkdtempSync(join(tmpdir(), "kestrova-relay-"));
  const program = join(folder, "main.cjs");
  writeFileSync(program, PROGRAM);
  writeFileSync(join(folder, "page.cjs"), PAGE_SCRIPT);
  writeFileSync(join(folder, "index.html"), "<main>Ready</main>");
  try {
    return { value: await runWith(options, measure), baseline: await runWith({ ...options, program }, measure) };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function runWith<T>(options: LaunchOptions, measure: (terminal: Terminal) => Promise<T>): Promise<T> {
  const terminal = await Terminal.prepare(options);
  try {
    await terminal.start();
    await terminal.usable();
    return await measure(terminal);
  } finally {
    await terminal.close();
  }
}

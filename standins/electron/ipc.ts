import { EventEmitter } from "node:events";
import type { IpcMain } from "electron";
import { type Menu, pressAccelerator } from "./menu";
import type { HostMessage, PageMessage } from "./page-shell";

type Handler = Parameters<IpcMain["handle"]>[1];

const handlers = new Map<string, Handler>();

class MainIpc extends EventEmitter implements Pick<IpcMain, "handle"> {
  handle(channel: string, handler: Handler): void {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`);
    handlers.set(channel, handler);
  }
}

export const ipcMain = new MainIpc();

/** The part of a window's content that handles messages from its page. */
interface Sender {
  readonly menu: Menu | null;
  readonly mainFrame: object;
  emit(event: string, ...args: unknown[]): boolean;
  drawMenu(): void;
  clickMenu(commandId: number): void;
}

export function receiveFromPage(sender: Sender, message: PageMessage, reply: (answer: HostMessage) => void): void {
  if (message.kind === "accelerator") {
    pressAccelerator(sender.menu, message.keys);
    return;
  }
  if (message.kind === "context-menu") {
    sender.emit("context-menu", {}, { frame: sender.mainFrame, ...message.params });
    return;
  }
  if (message.kind === "menu-bar") {
    sender.drawMenu();
    return;
  }
  if (message.kind === "menu-item") {
    sender.clickMenu(message.commandId);
    return;
  }
  const event = { sender, senderFrame: sender.mainFrame } as unknown as Parameters<Handler>[0];
  if (message.kind === "send") ipcMain.emit(message.channel, event, ...message.args);
  else void answerInvoke(event, message).then(reply);
}

async function answerInvoke(
  event: Parameters<Handler>[0],
  { id, channel, args }: Extract<PageMessage, { kind: "invoke" }>,
): Promise<HostMessage> {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    // `structuredClone` throws if the value can't be sent to another process, as Electron does.
    return { kind: "answer", id, value: structuredClone(await handler(event, ...args)) };
  } catch (error) {
    return { kind: "answer", id, error: `Error invoking remote method '${channel}': ${error}` };
  }
}

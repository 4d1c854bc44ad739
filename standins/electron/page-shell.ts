import type { ContextMenuParams, EditFlags } from "electron";

/** The settings that a page receives when its document begins. */
export interface PageSetUp {
  /** Proves that a message comes from this script and not from a frame inside the page. */
  token: string;
  argv: string[];
  platform: string;
  accelerators: string[];
  /** True if the page must never learn that it is hidden. This is so for windows without background throttling. */
  isAlwaysVisible: boolean;
}

/** A message from the page to the main process. */
export type PageMessage =
  | { kind: "invoke"; id: number; channel: string; args: unknown[] }
  | { kind: "send"; channel: string; args: unknown[] }
  | { kind: "accelerator"; keys: string }
  | { kind: "menu-bar" }
  | { kind: "menu-item"; commandId: number }
  | { kind: "context-menu"; params: TextParams };

/** What the context menu needs to know about the text at the click. */
type TextParams = Pick<ContextMenuParams, "isEditable" | "selectionText"> & { editFlags: Partial<EditFlags> };

/** A message from the main process to the page. */
export type HostMessage =
  | { kind: "push"; channel: string; args: unknown[] }
  | { kind: "answer"; id: number; value?: unknown; error?: string }
  | { kind: "accelerators"; keys: string[] };

type PageScript = (require: (name: string) => unknown, process: object, module: object, exports: object) => void;
type Listener = (event: object, ...args: unknown[]) => void;

/**
 * The part of the simulated Electron that runs in the page. Runs the page's preload script. This function is sent to
 * the browser as text, so it can't use anything outside itself.
 */
export function pageShell(setUp: PageSetUp, pageScript: PageScript): void {
  const page = window as unknown as Record<string, unknown>;
  const post = page.__shellPost as (text: string) => void;
  delete page.__shellPost;
  // In a window with a menu bar, the page is inside a frame. Skip all other frames, and hide this frame from the page.
  if (window !== window.top && !window.frameElement?.matches("[data-window-page]")) return;
  Object.defineProperties(window, { parent: { value: window }, frameElement: { value: null } });

  if (setUp.isAlwaysVisible) {
    Object.defineProperties(document, { hidden: { value: false }, visibilityState: { value: "visible" } });
    addEventListener("visibilitychange", (event) => event.stopImmediatePropagation(), true);
  }

  const answers = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Listener[]>();
  let accelerators = new Set(setUp.accelerators);
  let lastId = 0;

  const send = (message: PageMessage) => post(setUp.token + JSON.stringify(message));
  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        // `structuredClone` throws if the arguments can't be sent to another process, as Electron does.
        send({ kind: "invoke", id, channel, args: structuredClone(args) });
        answers.set(id, { resolve, reject });
      }),
    send: (channel: string, ...args: unknown[]) => send({ kind: "send", channel, args: structuredClone(args) }),
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    removeListener(channel: string, listener: Listener) {
      const left = (listeners.get(channel) ?? []).filter((other) => other !== listener);
      listeners.set(channel, left);
      return ipcRenderer;
    },
  };

  function receive(message: HostMessage): void {
    if (message.kind === "push") {
      for (const listener of listeners.get(message.channel) ?? []) listener({ sender: ipcRenderer }, ...message.args);
    } else if (message.kind === "answer") {
      const waiting = answers.get(message.id);
      answers.delete(message.id);
      if (message.error === undefined) waiting?.resolve(message.value);
      else waiting?.reject(new Error(message.error));
    } else {
      accelerators = new Set(message.keys);
    }
  }

  let parts: string[] | undefined;
  define("__shellDeliver", (part: string, isFirst: boolean, isLast: boolean) => {
    if (isFirst) parts = [];
    parts?.push(part);
    if (!isLast || !parts) return;
    const messages = JSON.parse(parts.join("")) as HostMessage[];
    parts = undefined;
    void receiveAll(messages);
  });

  /**
   * Handles messages that arrived together. Waits after each message, so that the page finishes its reaction before the
   * next message.
   */
  async function receiveAll(messages: HostMessage[]): Promise<void> {
    for (const message of messages) {
      try {
        receive(message);
      } catch (error) {
        reportError(error);
      }
      await undefined;
    }
  }

  // The page handles a key first. If the page uses the key itself, the key doesn't reach the menu.
  addEventListener("keydown", (event) => {
    const { ctrlKey, metaKey, shiftKey, altKey, key } = event;
    const held = [ctrlKey && "ctrl", metaKey && "meta", altKey && "alt", shiftKey && "shift"].filter(Boolean);
    const keys = [...held, key.toLowerCase()].join("+");
    if (event.defaultPrevented || !accelerators.has(keys)) return;
    event.preventDefault();
    send({ kind: "accelerator", keys });
  });

  // If the page handles the right click itself, the main process doesn't learn about the click.
  addEventListener("contextmenu", ({ defaultPrevented, target }) => {
    if (defaultPrevented) return;
    const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : undefined;
    const selectionText = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : String(getSelection());
    const canCopy = selectionText !== "" && field?.type !== "password";
    const isEditable = field !== undefined && !field.readOnly && !field.disabled;
    const editFlags = { canCut: canCopy && isEditable, canCopy, canPaste: isEditable, canSelectAll: true };
    send({ kind: "context-menu", params: { isEditable, selectionText, editFlags } });
  });

  const contextBridge = {
    exposeInMainWorld: (name: string, api: unknown) => define(name, freeze(api), true),
  };
  const module = { exports: {} };
  const process = { argv: setUp.argv, platform: setUp.platform, env: {} };
  pageScript(() => ({ ipcRenderer, contextBridge }), process, module, module.exports);

  function define(name: string, value: unknown, enumerable = false): void {
    Object.defineProperty(window, name, { value, enumerable });
  }

  function freeze(value: unknown): unknown {
    if (typeof value === "object" && value !== null) for (const part of Object.values(value)) freeze(part);
    return Object.freeze(value);
  }
}

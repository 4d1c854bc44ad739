import type { MessageBoxOptions } from "electron";

export type ShownBox = Pick<MessageBoxOptions, "title" | "message" | "detail" | "buttons" | "defaultId">;

/**
 * Shows a message box above a window's document. Resolves with the index of the pressed button, or with undefined. The
 * function is sent to the browser as text, so it can't use anything outside itself.
 */
export function messageBox({ title, message, detail, buttons = ["OK"], defaultId = 0 }: ShownBox) {
  const look = new CSSStyleSheet();
  look.replaceSync(`
    dialog {
      box-sizing: border-box; width: 520px; padding: 20px; user-select: text;
      font: 13px/1.5 "Segoe UI", "Liberation Sans", Arial, sans-serif; color: #f1f2f4;
      background: #2a2c31; border: 1px solid #3e4148; border-radius: 8px; box-shadow: 0 16px 48px #000a;
    }
    h1 { margin: 0; font: inherit; color: #a9adb6 }
    h2 { margin: 12px 0; font: inherit; font-size: 16px }
    p { margin: 0; white-space: pre-line }
    footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px }
    button { height: 32px; padding: 0 16px; font: inherit; color: inherit;
      background: #3a3d44; border: 1px solid #4b4f58; border-radius: 4px }
    button:hover { background: #464a52 }
    button:focus-visible { outline: 2px solid #f1f2f4 }`);
  const make = <K extends keyof HTMLElementTagNameMap>(tag: K, text = "") =>
    Object.assign(document.createElement(tag), { textContent: text });

  const box = make("dialog");
  const footer = make("footer");
  for (const [index, label] of buttons.entries()) {
    const button = make("button", label);
    button.autofocus = index === defaultId;
    button.onclick = () => box.close(String(index));
    footer.append(button);
  }
  box.append(make("h1", title), make("h2", message), make("p", detail), footer);
  const place = make("div");
  const root = place.attachShadow({ mode: "open" });
  root.adoptedStyleSheets = [look];
  root.append(box);
  document.documentElement.append(place);
  box.showModal();
  return new Promise<number | undefined>((resolve) => {
    box.onclose = () => {
      place.remove();
      resolve(box.returnValue ? Number(box.returnValue) : undefined);
    };
  });
}

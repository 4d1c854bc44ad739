import type { DrawnItem } from "./menu";
import type { PageMessage } from "./page-shell";

/**
 * Draws a window's menu above its page, as Windows does. The function runs in the document `window-frame.html`. It is
 * sent there as text, so it can't use anything outside itself.
 */
export function menuBar(token: string): void {
  const page = window as unknown as Record<string, unknown>;
  const post = page.__shellPost as (text: string) => void;
  delete page.__shellPost;
  const send = (message: PageMessage) => post(token + JSON.stringify(message));
  const find = <T extends Element>(selector: string) => document.querySelector(selector) as T;
  const bar = find<HTMLElement>("#bar");
  const shade = find<HTMLElement>("#shade");
  const frame = find<HTMLIFrameElement>("iframe");
  let opening: number | undefined;
  let pointed: Element | null = null;

  const itemsOf = (menu: Element) => [...menu.children].filter((child) => child instanceof HTMLButtonElement);
  const menuOf = (item: Element) => (item.ariaHasPopup ? (item.nextElementSibling as HTMLElement) : undefined);
  const openerOf = (menu: Element) => menu.previousElementSibling as HTMLElement;

  function draw(item: DrawnItem): HTMLElement[] {
    if (item.type === "separator") return [document.createElement("hr")];
    const button = document.createElement("button");
    button.role = item.type === "checkbox" || item.type === "radio" ? `menuitem${item.type}` : "menuitem";
    button.tabIndex = -1;
    button.value = String(item.commandId);
    button.ariaDisabled = String(!item.enabled);
    if (button.role !== "menuitem") button.ariaChecked = String(item.checked);
    // "&" marks an access key, and "&&" is a normal "&". Remove the marks, because these menus have no access keys.
    button.append(item.label.replace(/&(.)/g, "$1"));
    if (item.accelerator) {
      const keys = document.createElement("kbd");
      const isGerman = frame.contentDocument?.documentElement.lang === "de";
      keys.textContent = isGerman ? item.accelerator.replace("Ctrl", "Strg") : item.accelerator;
      button.append(keys);
    }
    if (!item.items) return [button];
    button.ariaHasPopup = "menu";
    button.ariaExpanded = "false";
    const menu = document.createElement("menu");
    menu.role = "menu";
    menu.ariaLabel = item.label;
    menu.hidden = true;
    menu.append(...item.items.flatMap(draw));
    return [button, menu];
  }

  function close(menu: HTMLElement): void {
    menu.hidden = true;
    openerOf(menu).ariaExpanded = "false";
  }

  function leave(): void {
    clearTimeout(opening);
    for (const menu of bar.querySelectorAll("menu")) close(menu);
    shade.hidden = true;
    frame.focus();
  }

  /** Opens the submenu of an item, if it has one. Closes all other menus, except those that contain the item. */
  function open(item: HTMLElement): HTMLElement | undefined {
    const menu = menuOf(item);
    for (const other of bar.querySelectorAll("menu")) if (other !== menu && !other.contains(item)) close(other);
    if (!menu?.hidden) return menu;
    menu.hidden = false;
    item.ariaExpanded = "true";
    shade.hidden = false;
    const { left, right, top, bottom } = item.getBoundingClientRect();
    const isInBar = item.parentElement === bar;
    const beside = right + menu.offsetWidth > innerWidth ? left - menu.offsetWidth : right;
    const x = isInBar ? Math.min(left, innerWidth - menu.offsetWidth) : beside;
    const y = isInBar ? bottom : top - menu.clientTop - 4;
    menu.style.left = `${x}px`;
    menu.style.top = `${Math.max(bar.offsetHeight, Math.min(y, innerHeight - menu.offsetHeight))}px`;
    return menu;
  }

  function openByKey(item: HTMLElement, at = 0): void {
    const menu = open(item);
    if (menu) itemsOf(menu).at(at)?.focus();
  }

  function beside(item: HTMLElement, step: number): HTMLElement {
    const items = itemsOf(item.parentElement ?? bar);
    return items[(items.indexOf(item as HTMLButtonElement) + step + items.length) % items.length] ?? item;
  }

  /** Moves the focus to the next or previous menu in the bar. If a menu is open, opens that menu too. */
  function turn(item: HTMLElement, step: number): void {
    const own = itemsOf(bar).find((each) => each === item || menuOf(each)?.contains(item)) ?? item;
    const next = beside(own, step);
    if (shade.hidden) next.focus();
    else openByKey(next);
  }

  function onKey(event: KeyboardEvent): void {
    const item = (event.target as Element).closest("button");
    const menu = item?.parentElement;
    if (!menu) return;
    const items = itemsOf(menu);
    const isInBar = menu === bar;
    const opener = openerOf(menu);
    const isInFirst = !isInBar && opener.parentElement === bar;
    const keys: Record<string, () => void> = {
      ArrowDown: () => (isInBar ? openByKey(item) : beside(item, 1).focus()),
      ArrowUp: () => (isInBar ? openByKey(item, -1) : beside(item, -1).focus()),
      ArrowRight: () => (!isInBar && menuOf(item) ? openByKey(item) : turn(item, 1)),
      ArrowLeft: () => (isInBar || isInFirst ? turn(item, -1) : back()),
      Home: () => items.at(0)?.focus(),
      End: () => items.at(-1)?.focus(),
      Escape: () => (isInBar ? leave() : back()),
      Tab: leave,
    };
    const back = () => {
      close(menu);
      if (isInFirst) shade.hidden = true;
      opener.focus();
    };
    const letter = event.key.length === 1 && event.key !== " " && event.key.toLowerCase();
    if (letter) {
      const after = [...items.slice(items.indexOf(item) + 1), ...items];
      after.find(({ textContent }) => textContent.toLowerCase().startsWith(letter))?.focus();
    }
    keys[event.key]?.();
    if (letter || keys[event.key]) event.preventDefault();
  }

  /** Alt alone and F10 move the focus into the menu bar and back to the page. */
  function listenForAlt(target: Window): void {
    let isAlone = false;
    const toggle = (event: Event) => {
      event.preventDefault();
      if (bar.contains(document.activeElement)) leave();
      else itemsOf(bar)[0]?.focus();
    };
    target.addEventListener("keydown", (event) => {
      isAlone = event.key === "Alt" && !event.ctrlKey && !event.shiftKey && !event.metaKey;
      if (event.key === "F10" && !event.defaultPrevented) toggle(event);
    });
    target.addEventListener("keyup", (event) => {
      if (event.key === "Alt" && isAlone && !event.defaultPrevented) toggle(event);
      isAlone = false;
    });
    for (const other of ["pointerdown", "wheel", "blur"])
      target.addEventListener(other, () => (isAlone = false), { capture: true, passive: true });
  }

  bar.addEventListener("keydown", onKey);
  bar.addEventListener("click", ({ target, detail: presses }) => {
    const item = (target as Element).closest("button");
    if (!item || item.ariaDisabled === "true") return;
    const menu = menuOf(item);
    if (!menu) {
      leave();
      send({ kind: "menu-item", commandId: Number(item.value) });
    } else if (item.parentElement === bar && !menu.hidden) leave();
    else if (presses) open(item);
    else openByKey(item);
  });
  // React only to a pointer that moves. If a menu is opened by key below a resting pointer, the item there must not be
  // selected.
  bar.addEventListener("pointermove", ({ target }) => {
    const item = (target as Element).closest("button");
    if (item === pointed) return;
    pointed = item;
    clearTimeout(opening);
    if (!item || shade.hidden) return;
    item.focus();
    // Wait before opening, so that the pointer can cross other items on its way into an open submenu.
    if (item.parentElement === bar) open(item);
    else opening = window.setTimeout(open, 200, item);
  });
  shade.addEventListener("pointerdown", (event) => {
    event.preventDefault();
    leave();
  });
  addEventListener("blur", leave);
  listenForAlt(window);
  frame.addEventListener("load", () => {
    // Request the menu only after the page has loaded, because the page sets the menu's texts while it loads.
    send({ kind: "menu-bar" });
    if (frame.contentWindow) listenForAlt(frame.contentWindow);
    frame.focus();
  });

  Object.assign(window, {
    __drawMenu(menu: DrawnItem[]) {
      leave();
      bar.replaceChildren(...menu.flatMap(draw));
    },
  });
  frame.src = decodeURIComponent(location.search.slice(1));
}

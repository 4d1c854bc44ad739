import { EventEmitter } from "node:events";
import type { MenuItemConstructorOptions, MenuItem as RealMenuItem } from "electron";

type Role = NonNullable<MenuItemConstructorOptions["role"]>;

/**
 * Events: "changed" after a new application menu was set, "item" after an item has changed, and "role" (Role) when an
 * item with a role was clicked.
 */
export const menuEvents = new EventEmitter<{ changed: []; item: []; role: [Role] }>();

let lastCommandId = 0;

export class MenuItem
  implements
    Pick<RealMenuItem, "id" | "commandId" | "label" | "type" | "enabled" | "visible" | "checked" | "accelerator">
{
  readonly id: string;
  readonly commandId = ++lastCommandId;
  readonly role: Role | undefined;
  readonly label: string;
  readonly type: RealMenuItem["type"];
  readonly accelerator: RealMenuItem["accelerator"];
  readonly submenu: Menu | undefined;
  enabled: boolean;
  visible: boolean;
  checked: boolean;

  constructor(private readonly options: MenuItemConstructorOptions) {
    this.id = options.id ?? "";
    this.role = options.role;
    this.label = options.label ?? "";
    this.type = options.type ?? (options.submenu ? "submenu" : "normal");
    this.accelerator = options.accelerator ?? (this.role === "togglefullscreen" ? "F11" : null);
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    this.submenu = Array.isArray(options.submenu) ? Menu.buildFromTemplate(options.submenu) : undefined;
    for (const name of ["enabled", "visible", "checked"] as const) {
      let value = this[name];
      const set = (next: boolean) => {
        value = next;
        menuEvents.emit("item");
      };
      Object.defineProperty(this, name, { get: () => value, set, enumerable: true });
    }
  }

  click(): void {
    if (!this.enabled || !this.visible) return;
    if (this.type === "checkbox") this.checked = !this.checked;
    if (this.role) menuEvents.emit("role", this.role);
    this.options.click?.(this as unknown as RealMenuItem, undefined, {} as never);
  }
}

/**
 * A menu. It is drawn only in windows with a menu bar. Tests can always read and click it, and its accelerators always
 * work.
 */
export class Menu {
  /** The application menu. Undefined until the program sets a menu, and null if the program wants no menu. */
  private static application: Menu | null | undefined;
  /** The context menu that was opened last. */
  static popped: Menu | undefined;
  readonly items: MenuItem[] = [];

  static buildFromTemplate(template: (MenuItemConstructorOptions | RealMenuItem)[]): Menu {
    const menu = new Menu();
    menu.items.push(...template.map((options) => new MenuItem(options as MenuItemConstructorOptions)));
    return menu;
  }

  static setApplicationMenu(menu: Menu | null): void {
    Menu.application = menu;
    menuEvents.emit("changed");
  }

  static getApplicationMenu(): Menu | null {
    if (Menu.application === undefined) Menu.application = Menu.buildFromTemplate([{ label: "File", submenu: [] }]);
    return Menu.application;
  }

  popup(): void {
    Menu.popped = this;
  }

  /** Returns all items. The items of a submenu follow the item that opens the submenu. */
  flat(): MenuItem[] {
    return this.items.flatMap((item) => [item, ...(item.submenu?.flat() ?? [])]);
  }
}

/** The visible properties of a menu item. */
export interface DrawnItem extends Pick<MenuItem, "commandId" | "label" | "type" | "enabled" | "checked"> {
  accelerator: string | undefined;
  items: DrawnItem[] | undefined;
}

/** These two menus exist only on macOS. The browser already has both menus there, so they aren't drawn again. */
const OF_SYSTEM = new Set<Role | undefined>(["appMenu", "windowMenu"]);

export const drawnItems = (menu: Menu | null): DrawnItem[] =>
  (menu?.items ?? [])
    .filter(({ visible, role }) => visible && !OF_SYSTEM.has(role))
    .map(({ commandId, label, type, enabled, checked, accelerator, submenu }) => ({
      commandId,
      label,
      type,
      enabled,
      checked,
      accelerator: accelerator?.toString().replace("CmdOrCtrl", process.platform === "darwin" ? "Cmd" : "Ctrl"),
      items: submenu && drawnItems(submenu),
    }));

const NAMES: Record<string, string> = {
  commandorcontrol: process.platform === "darwin" ? "meta" : "ctrl",
  cmdorctrl: process.platform === "darwin" ? "meta" : "ctrl",
  command: "meta",
  cmd: "meta",
  control: "ctrl",
};
const ORDER = ["ctrl", "meta", "alt", "shift"];

/**
 * Converts an accelerator to the page's format, for example "ctrl+shift+k": all lower case, with the held keys in a
 * fixed order.
 */
function keysOf(accelerator: string): string {
  const parts = accelerator.toLowerCase().split("+");
  const held = parts.slice(0, -1).map((part) => NAMES[part] ?? part);
  return [...ORDER.filter((key) => held.includes(key)), parts.at(-1)].join("+");
}

function byKeys(menu: Menu | null): Map<string, MenuItem> {
  const items = menu?.flat() ?? [];
  return new Map(items.flatMap((item) => (item.accelerator ? [[keysOf(item.accelerator), item]] : [])));
}

export const accelerators = (menu: Menu | null): string[] => [...byKeys(menu).keys()];

export function pressAccelerator(menu: Menu | null, keys: string): void {
  byKeys(menu).get(keys)?.click();
}

import { EventEmitter } from "node:events";
import type { MenuItemConstructorOptions, MenuItem as RealMenuItem } from "electron";

type Role = NonNullable<MenuItemConstructorOptions["role"]>;

/** "changed" when a new application menu was installed, "role" (Role) when an item asks the shell itself to act. */
export const menuEvents = new EventEmitter<{ changed: []; role: [Role] }>();

export class MenuItem
  implements Pick<RealMenuItem, "id" | "label" | "type" | "enabled" | "visible" | "checked" | "accelerator">
{
  readonly id: string;
  readonly label: string;
  readonly type: RealMenuItem["type"];
  readonly accelerator: RealMenuItem["accelerator"];
  readonly submenu: Menu | undefined;
  enabled: boolean;
  visible: boolean;
  checked: boolean;

  constructor(private readonly options: MenuItemConstructorOptions) {
    this.id = options.id ?? "";
    this.label = options.label ?? "";
    this.type = options.type ?? (options.submenu ? "submenu" : "normal");
    this.accelerator = options.accelerator ?? null;
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    this.submenu = Array.isArray(options.submenu) ? Menu.buildFromTemplate(options.submenu) : undefined;
  }

  click(): void {
    if (!this.enabled || !this.visible) return;
    if (this.type === "checkbox") this.checked = !this.checked;
    if (this.options.role) menuEvents.emit("role", this.options.role);
    this.options.click?.(this as unknown as RealMenuItem, undefined, {} as never);
  }
}

/** Drawn nowhere: tests read and click it, and its accelerators work in the window. */
export class Menu {
  /** The shell's own, until the program sets one or none. */
  private static application: Menu | null | undefined;
  /** The one that came up last beside the pointer. */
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

  /** Every item, those of submenus after their own. */
  flat(): MenuItem[] {
    return this.items.flatMap((item) => [item, ...(item.submenu?.flat() ?? [])]);
  }
}

const NAMES: Record<string, string> = {
  commandorcontrol: process.platform === "darwin" ? "meta" : "ctrl",
  cmdorctrl: process.platform === "darwin" ? "meta" : "ctrl",
  command: "meta",
  cmd: "meta",
  control: "ctrl",
};
const ORDER = ["ctrl", "meta", "alt", "shift"];

/** The page names the keys held in this order, then the key itself, all in small letters. */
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

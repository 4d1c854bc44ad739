import { EventEmitter } from "node:events";
import type { Tray as RealTray } from "electron";
import type { Menu } from "./menu";

/** A tray icon that isn't displayed. Tests can read it, click it and use its menu. */
export class Tray extends EventEmitter implements Pick<RealTray, "setToolTip" | "destroy" | "isDestroyed"> {
  static readonly all = new Set<Tray>();
  tooltip = "";
  menu: Menu | null = null;

  constructor() {
    super();
    Tray.all.add(this);
  }

  setImage(): void {}

  setToolTip(text: string): void {
    this.tooltip = text;
  }

  setContextMenu(menu: Menu | null): void {
    this.menu = menu;
  }

  destroy(): void {
    Tray.all.delete(this);
  }

  isDestroyed = (): boolean => !Tray.all.has(this);
}

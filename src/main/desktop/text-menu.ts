import { Menu, type MenuItemConstructorOptions, type WebContents } from "electron";
import { menuLabel } from "./menu";

/**
 * Adds a menu for copy and paste to the right click, because Electron has none, and many people paste passwords this
 * way.
 */
export function offerTextMenu(contents: WebContents): void {
  contents.on("context-menu", (_event, { isEditable, selectionText, editFlags, frame }) => {
    const copy = { role: "copy", label: menuLabel("editCopy"), enabled: editFlags.canCopy } as const;
    const edit: MenuItemConstructorOptions[] = [
      { role: "cut", label: menuLabel("editCut"), enabled: editFlags.canCut },
      copy,
      { role: "paste", label: menuLabel("editPaste"), enabled: editFlags.canPaste },
      { type: "separator" },
      { role: "selectAll", label: menuLabel("editSelectAll"), enabled: editFlags.canSelectAll },
    ];
    if (isEditable || selectionText)
      Menu.buildFromTemplate(isEditable ? edit : [copy]).popup({ frame: frame ?? undefined });
  });
}

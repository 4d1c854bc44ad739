import { Check } from "lucide-react";
import { ContextMenu as ContextKit, DropdownMenu as DropKit } from "radix-ui";
import { Fragment, type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import styles from "./Menu.module.css";

export interface MenuItem {
  label: ReactNode;
  onSelect?: () => void;
  icon?: ReactNode;
  /** If set, the item has a checkbox: ticked for true, empty for false. */
  checked?: boolean;
}

export type MenuEntry = MenuItem | { heading: ReactNode } | "separator" | false | null | undefined;
/** The entries, or a function that returns them. The function is called each time the menu opens. */
export type MenuEntries = readonly MenuEntry[] | (() => readonly MenuEntry[]);

export interface MenuProps {
  trigger: ReactElement;
  items: MenuEntries;
  align?: "start" | "center" | "end";
  side?: "bottom" | "top" | "left" | "right";
}

export function Menu({ trigger, items, align = "start", side = "bottom" }: MenuProps) {
  return (
    <DropKit.Root modal={false}>
      <DropKit.Trigger asChild>{trigger}</DropKit.Trigger>
      <DropKit.Portal>
        <DropKit.Content className={styles.menu} align={align} side={side} sideOffset={3} collisionPadding={6} loop>
          <Entries kit={DropKit} items={items} />
        </DropKit.Content>
      </DropKit.Portal>
    </DropKit.Root>
  );
}

export interface ContextMenuProps {
  /** The element that the menu belongs to. A right click on the element or the menu key opens the menu. */
  children: ReactElement;
  items: MenuEntries;
}

export const ContextMenu = ({ children, items }: ContextMenuProps) => (
  <ContextKit.Root modal={false}>
    <ContextKit.Trigger asChild>{children}</ContextKit.Trigger>
    <ContextKit.Portal>
      <ContextKit.Content className={styles.menu} collisionPadding={6} loop>
        <Entries kit={ContextKit} items={items} />
      </ContextKit.Content>
    </ContextKit.Portal>
  </ContextKit.Root>
);

export interface PointMenuProps {
  /** Where to open the menu, in window coordinates. Null while the menu is closed. */
  at: { x: number; y: number } | null;
  items: MenuEntries;
  onClose: () => void;
}

/** A menu that opens at any point, for example on a canvas, where the things that the user clicks aren't elements. */
export function PointMenu({ at, items, onClose }: PointMenuProps) {
  // Remember the focused element, to focus it again when the menu closes. Radix would focus the menu's trigger instead,
  // but this trigger is invisible and can't have the focus.
  const last = useRef({ open: false, focused: null as Element | null, pressedOutside: false });
  if (at && !last.current.open) last.current = { open: true, focused: document.activeElement, pressedOutside: false };
  if (!at) last.current.open = false;
  usePressOutside(at !== null, () => {
    last.current.pressedOutside = true;
    onClose();
  });
  return (
    <DropKit.Root modal={false} open={at !== null} onOpenChange={(open) => !open && onClose()}>
      {/* Render the trigger into `body`. In a floating panel, its position would count from the panel's corner. */}
      {createPortal(
        <DropKit.Trigger asChild>
          <span aria-hidden className={styles.point} style={{ left: at?.x, top: at?.y }} />
        </DropKit.Trigger>,
        document.body,
      )}
      <DropKit.Portal>
        <DropKit.Content
          className={styles.menu}
          align="start"
          collisionPadding={6}
          loop
          // Ignore the release of the right mouse button, because it would choose the entry under the pointer.
          onPointerUpCapture={(event) => event.button !== 0 && event.stopPropagation()}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            const { open, focused, pressedOutside } = last.current;
            // Don't move the focus if the user pressed outside the menu, because the press has already set the focus.
            // Also don't move it if the menu has opened again at another point.
            if (!open && !pressedOutside && focused instanceof HTMLElement) focused.focus({ preventScroll: true });
          }}
        >
          <Entries kit={DropKit} items={items} />
        </DropKit.Content>
      </DropKit.Portal>
    </DropKit.Root>
  );
}

/**
 * Calls `onPress` when the user presses outside all menus. Listens in the capture phase, because elements over a canvas
 * often stop the propagation of the event.
 */
function usePressOutside(isOpen: boolean, onPress: () => void): void {
  const latest = useRef(onPress);
  latest.current = onPress;
  useEffect(() => {
    if (!isOpen) return;
    const listen = ({ target }: PointerEvent) => {
      if (!(target instanceof Element && target.closest("[role=menu]"))) latest.current();
    };
    window.addEventListener("pointerdown", listen, true);
    return () => window.removeEventListener("pointerdown", listen, true);
  }, [isOpen]);
}

// Radix uses the same names for the parts of both kinds of menu, so the components below work with either kind.
type Kit = typeof DropKit | typeof ContextKit;

function Entries({ kit, items }: { kit: Kit; items: MenuEntries }) {
  const [entries] = useState(() => (typeof items === "function" ? items() : null));
  return (entries ?? (items as readonly MenuEntry[])).map((entry, index) => (
    <Fragment key={index}>{entry && <Entry kit={kit} entry={entry} />}</Fragment>
  ));
}

function Entry({ kit, entry }: { kit: Kit; entry: Exclude<MenuEntry, false | null | undefined> }) {
  const Parts = kit as typeof DropKit;
  if (entry === "separator") return <Parts.Separator className={styles.separator} />;
  if ("heading" in entry) return <Parts.Label className={styles.heading}>{entry.heading}</Parts.Label>;

  const { label, onSelect, icon, checked } = entry;
  const content = (
    <>
      <span className={styles.mark}>{checked ? <Check /> : icon}</span>
      <span className={styles.label}>{label}</span>
    </>
  );
  if (checked !== undefined)
    return (
      <Parts.CheckboxItem className={styles.item} checked={checked} onSelect={onSelect}>
        {content}
      </Parts.CheckboxItem>
    );
  return (
    <Parts.Item className={styles.item} onSelect={onSelect}>
      {content}
    </Parts.Item>
  );
}

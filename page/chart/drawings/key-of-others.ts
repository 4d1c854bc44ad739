import { isTextEntry, OPEN_DIALOGS } from "../../ui";

const OTHERS = `select, ${OPEN_DIALOGS}, [role=menu]`;

/** Returns true if a key isn't meant for the drawings, because it was pressed in a text field, a dialog or a menu. */
export const isKeyOfOthers = (target: EventTarget | null): boolean =>
  isTextEntry(target) || (target instanceof Element && target.closest(OTHERS) !== null);

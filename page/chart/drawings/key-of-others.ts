import { isTextEntry, OPEN_DIALOGS } from "../../ui";

const OTHERS = `select, ${OPEN_DIALOGS}, [role=menu]`;

/** Keys that are pressed there say nothing to the drawings: what is typed, and all in a dialog or a menu over them. */
export const isKeyOfOthers = (target: EventTarget | null): boolean =>
  isTextEntry(target) || (target instanceof Element && target.closest(OTHERS) !== null);

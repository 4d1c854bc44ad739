/** Whatever waits for an answer. A panel floating above the dock calls itself a dialog too, but says that it isn't modal. */
export const OPEN_DIALOGS = "[role=dialog]:not([aria-modal=false]), [role=alertdialog]";

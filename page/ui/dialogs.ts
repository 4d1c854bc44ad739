/** Selects open dialogs and popovers, but not the dock's floating panels, which also have the role "dialog". */
export const OPEN_DIALOGS = "[role=dialog]:not([aria-modal=false]), [role=alertdialog]";

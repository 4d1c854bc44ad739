import { createContext, useContext } from "react";

/** True if the panel has at least the minimum size of its kind. The workspace sets this value for each panel. */
export const PanelFitContext = createContext(true);

/** Returns false while a panel is too small to show all that its trading buttons use. Disable the buttons then. */
export const usePanelFits = (): boolean => useContext(PanelFitContext);

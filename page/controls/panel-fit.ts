import { createContext, useContext } from "react";

/** True if the panel has at least the minimum size of its kind. The workspace sets this value for each panel. */
export const PanelFitContext = createContext(true);

/**
 * Returns false while the panel is too small to show everything that the user must see before trading. Disable the
 * panel's trading buttons then.
 */
export const usePanelFits = (): boolean => useContext(PanelFitContext);

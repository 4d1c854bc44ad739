import { createContext, useContext } from "react";

/** Set by the workspace around each panel: whether it has the least size that its kind names. */
export const PanelFitContext = createContext(true);

/** False while a panel is too small to show all that its money buttons use: they are off then. */
export const usePanelFits = (): boolean => useContext(PanelFitContext);

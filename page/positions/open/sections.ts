import { type ComponentType, createContext, useContext } from "react";
import type { HiddenConnections } from "../../chart/positions-filter-store";

export interface PositionSectionProps {
  panelId: string;
  /** The accounts that the panel's link group hides. */
  versteckt: HiddenConnections;
}

/** What stands below the MetaTrader positions. Each section reads its own feed, so that no tick renders it. */
export interface PositionSection {
  id: string;
  /** Its code is loaded when a panel first shows it. */
  load: () => Promise<ComponentType<PositionSectionProps>>;
}

/** The terminal's table of them. */
export const PositionSectionsContext = createContext<readonly PositionSection[]>([]);

export const usePositionSections = () => useContext(PositionSectionsContext);

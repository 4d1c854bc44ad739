import { type ComponentType, createContext, useContext } from "react";
import type { HiddenConnections } from "../../chart/positions-filter-store";

export interface PositionSectionProps {
  panelId: string;
  /** The accounts that are hidden in the panel's link group. */
  versteckt: HiddenConnections;
}

/**
 * A section below the MetaTrader positions. Each section reads its own data, so a new MetaTrader price doesn't cause
 * the sections to render again.
 */
export interface PositionSection {
  id: string;
  /** Loads the section's code. Called when a panel first shows the section. */
  load: () => Promise<ComponentType<PositionSectionProps>>;
}

/**
 * The sections that every positions panel shows, such as the positions at exchanges. They are listed in
 * `frame/position-sections.ts`, and `AppShell` provides them, because panels can't import each other.
 */
export const PositionSectionsContext = createContext<readonly PositionSection[]>([]);

export const usePositionSections = () => useContext(PositionSectionsContext);

import type { ComponentType } from "react";
import type { HiddenConnections } from "../../chart/positions-filter-store";

export interface PositionSectionProps {
  /** The accounts that the panel's link group hides. */
  versteckt: HiddenConnections;
}

/** What stands below the MetaTrader positions. Each section reads its own feed, so that no tick renders it. */
export const POSITION_SECTIONS: readonly ComponentType<PositionSectionProps>[] = [];

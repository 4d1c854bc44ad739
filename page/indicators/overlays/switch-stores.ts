import { createSwitchStore } from "../../state/storage/panel-entries";

/** The Bitcoin cycle. */
export const ZyklusStore = createSwitchStore("brantel-zyklus-v1");
export const useZyklusEnabled = (panelId: string): boolean => ZyklusStore((state) => state.byPanel[panelId] === true);

/** Candles coloured by buying and selling pressure. */
export const DruckKerzenStore = createSwitchStore("brantel-druck-kerzen-v1");
export const useDruckKerzenEnabled = (panelId: string): boolean =>
  DruckKerzenStore((state) => state.byPanel[panelId] === true);

import { createSwitchStore } from "../../state/storage/panel-entries";

/** Stores for each chart panel whether the Bitcoin cycle is shown. */
export const ZyklusStore = createSwitchStore("brantel-zyklus-v1");
export const useZyklusEnabled = (panelId: string): boolean => ZyklusStore((state) => state.byPanel[panelId] === true);

/** Stores for each chart panel whether the colours of the candles show the buying and selling pressure. */
export const DruckKerzenStore = createSwitchStore("brantel-druck-kerzen-v1");
export const useDruckKerzenEnabled = (panelId: string): boolean =>
  DruckKerzenStore((state) => state.byPanel[panelId] === true);

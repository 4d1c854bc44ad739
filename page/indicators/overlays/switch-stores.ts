import { createSwitchStore } from "../../state/storage/panel-entries";

/** Whether the Bitcoin cycle is shown, by chart panel. */
export const ZyklusStore = createSwitchStore("brantel-zyklus-v1");
export const useZyklusEnabled = (panelId: string): boolean => ZyklusStore((state) => state.byPanel[panelId] === true);

/** Whether candles are coloured by buying and selling pressure, by chart panel. */
export const DruckKerzenStore = createSwitchStore("brantel-druck-kerzen-v1");
export const useDruckKerzenEnabled = (panelId: string): boolean =>
  DruckKerzenStore((state) => state.byPanel[panelId] === true);

import { findIndicatorDef } from "../catalogue";
import { type IndicatorInstance, type IndicatorLook, IndicatorStore } from "../indicator-store";
import { sanitizeIndicatorParams } from "./sanitize-params";

/**
 * The edit of one indicator: its chart shows every change at once, and all of them are taken back unless they were kept.
 */
export function editInstance(panelId: string, { id, defId, params, colors, widths }: IndicatorInstance) {
  const before: IndicatorLook = { params, colors, widths };
  let isUnconfirmed = false;
  const show = (look: IndicatorLook) => {
    const sound = sanitizeIndicatorParams(look.params, findIndicatorDef(defId)?.params ?? []);
    IndicatorStore.getState().update(panelId, id, { ...look, params: sound });
    isUnconfirmed = true;
  };
  return {
    before,
    show,
    keep(look: IndicatorLook) {
      show(look);
      isUnconfirmed = false;
    },
    /** Does nothing to an indicator that was only looked at, however often it is called. */
    undo() {
      if (isUnconfirmed) IndicatorStore.getState().replace(panelId, id, before);
      isUnconfirmed = false;
    },
  };
}

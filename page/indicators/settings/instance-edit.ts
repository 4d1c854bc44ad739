import { findIndicatorDef } from "../catalogue";
import { type IndicatorInstance, type IndicatorLook, IndicatorStore } from "../indicator-store";
import { sanitizeIndicatorParams } from "./sanitize-params";

/**
 * Edits an indicator. `show` applies changes to the chart at once, and `keep` confirms them. `undo` restores the
 * settings from before the edit, unless the changes were confirmed.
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
    /** Changes nothing if there are no unconfirmed changes, so it can be called at any time. */
    undo() {
      if (isUnconfirmed) IndicatorStore.getState().replace(panelId, id, before);
      isUnconfirmed = false;
    },
  };
}

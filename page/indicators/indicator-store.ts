import { isRecord } from "../../src/page-api/is-record";
import { createPersistedStore, repairEntries } from "../state/storage/create-store";
import { worldTime } from "../state/when";
import { findIndicatorDef, type IndicatorDefinition, type IndicatorValue } from "./catalogue";

/** An indicator that the user has added to a chart panel. */
export interface IndicatorInstance {
  id: string;
  defId: string;
  /**
   * The values of the parameters that the indicator's definition declares, and of two others: `fenster` ("gemeinsam" if
   * the indicator shares a pane with others) and `ankerZeit` (the picked start of a VWAP, in UTC seconds).
   */
  params: Record<string, IndicatorValue>;
  /** The colours of the lines, histogram columns and dots, by the keys that the indicator's definition gives them. */
  colors: Record<string, string>;
  /** The line widths in px, with the same keys as `colors`. */
  widths: Record<string, number>;
  displayName?: string;
  /** True if the user has hidden the indicator on the chart. */
  versteckt?: boolean;
}

/** The part of an instance that the settings dialog changes. */
export type IndicatorLook = Pick<IndicatorInstance, "params" | "colors" | "widths">;
type IndicatorPatch = Partial<IndicatorLook & Pick<IndicatorInstance, "displayName">>;

interface IndicatorState {
  /** The indicators of each chart panel, the oldest first. The indicators stay stored when the panel is closed. */
  byPanel: Record<string, IndicatorInstance[]>;
  get(panelId: string): readonly IndicatorInstance[];
  /** Returns the id of the new instance, or null if the catalogue doesn't have the indicator. */
  add(panelId: string, defId: string): string | null;
  /** Changes only the keys that `patch` contains, also within `params`, `colors` and `widths`. */
  update(panelId: string, id: string, patch: IndicatorPatch): void;
  /** Replaces `params`, `colors` and `widths` completely: keys that `look` doesn't contain are removed. */
  replace(panelId: string, id: string, look: IndicatorLook): void;
  toggleVersteckt(panelId: string, id: string): void;
  remove(panelId: string, id: string): void;
  clearPanel(panelId: string): void;
}

/** The empty list for panels without indicators. Always use this same array, so that subscribers don't render again. */
export const NO_INSTANCES: readonly IndicatorInstance[] = Object.freeze([]);

let addedInThisRun = 0;

export const IndicatorStore = createPersistedStore<IndicatorState>(
  {
    key: "brantel-indicators-v1",
    version: 1,
    merge: (stored, initial) => ({
      ...initial,
      byPanel: repairEntries(stored, "byPanel", (list) =>
        Array.isArray(list) ? list.filter(isValidIndicatorInstance).map(withinRange) : undefined,
      ),
    }),
  },
  (set, get) => {
    const edit = (panelId: string, id: string, change: (instance: IndicatorInstance) => IndicatorInstance[]) =>
      set((state) => {
        const list = state.byPanel[panelId];
        if (!list?.some((instance) => instance.id === id)) return state;
        const changed = list.flatMap((instance) => (instance.id === id ? change(instance) : [instance]));
        return { byPanel: { ...state.byPanel, [panelId]: changed } };
      });
    return {
      byPanel: {},
      get: (panelId) => get().byPanel[panelId] ?? NO_INSTANCES,
      add: (panelId, defId) => {
        const definition = findIndicatorDef(defId);
        if (!definition) return null;
        const added = createIndicatorInstance(definition);
        set(({ byPanel }) => ({ byPanel: { ...byPanel, [panelId]: [...(byPanel[panelId] ?? []), added] } }));
        return added.id;
      },
      update: (panelId, id, { params, colors, widths, displayName }) =>
        edit(panelId, id, (instance) => [
          {
            ...instance,
            params: { ...instance.params, ...params },
            colors: { ...instance.colors, ...colors },
            widths: { ...instance.widths, ...widths },
            ...(displayName === undefined ? {} : { displayName }),
          },
        ]),
      replace: (panelId, id, look) => edit(panelId, id, (instance) => [{ ...instance, ...look }]),
      toggleVersteckt: (panelId, id) =>
        edit(panelId, id, (instance) => [{ ...instance, versteckt: !instance.versteckt }]),
      remove: (panelId, id) => edit(panelId, id, () => []),
      clearPanel: (panelId) =>
        set(({ byPanel }) => {
          const { [panelId]: _, ...others } = byPanel;
          return { byPanel: others };
        }),
    };
  },
);

export const useIndicators = (panelId: string): readonly IndicatorInstance[] =>
  IndicatorStore((state) => state.byPanel[panelId] ?? NO_INSTANCES);

function createIndicatorInstance({ id, params, slots }: IndicatorDefinition): IndicatorInstance {
  addedInThisRun += 1;
  return {
    id: `${id}-${worldTime().toString(36)}-${addedInThisRun}`,
    defId: id,
    params: Object.fromEntries(params.map((param) => [param.key, param.default])),
    colors: Object.fromEntries(slots.map((slot) => [slot.key, slot.defaultColor])),
    widths: Object.fromEntries(slots.map((slot) => [slot.key, slot.defaultWidth])),
  };
}

/**
 * Limits each number to its parameter's range. For example, a damaged record with a period of millions of bars would
 * block the chart at every start.
 */
function withinRange(instance: IndicatorInstance): IndicatorInstance {
  const params = { ...instance.params };
  for (const param of findIndicatorDef(instance.defId)?.params ?? []) {
    const value = params[param.key];
    if (param.type === "number" && typeof value === "number")
      params[param.key] = Math.min(Math.max(value, param.min), param.max);
  }
  return { ...instance, params };
}

function isValidIndicatorInstance(value: unknown): value is IndicatorInstance {
  if (!isRecord(value)) return false;
  const { id, defId, params, colors, widths } = value;
  return (
    typeof id === "string" &&
    id !== "" &&
    typeof defId === "string" &&
    findIndicatorDef(defId) !== undefined &&
    [params, colors, widths].every(isRecord)
  );
}

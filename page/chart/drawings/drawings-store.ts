import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore } from "../../state/storage/create-store";
import { registerServerCopy } from "../../state/storage/server-copies";
import { listCopy } from "../../state/sync/list-copy";
import { worldTime } from "../../state/when";
import { t } from "../../texts";
import { busiestSymbols } from "../busiest-symbols";
import { type Drawing, isValidDrawing, withSoundStyle } from "./drawing";

export const DRAWINGS_WORKSPACE = "__drawings";
export const DRAWING_HISTORY_LIMIT = 100;
/** Edits of the same drawing are one undo step if the time between them is shorter than this. */
export const DRAWING_COALESCE_MS = 700;

export type NewDrawing = Omit<Drawing, "id" | "createdAt">;

interface DrawingsState {
  /**
   * The drawings of all panels. Later ones are painted on top. Never change the list or its drawings in place, because
   * the undo steps contain the same objects.
   */
  drawings: Drawing[];
  /** The lists of drawings that undo can restore, the next one at the end. */
  vergangenheit: Drawing[][];
  /** The lists of drawings that redo can restore, the next one at the end. */
  zukunft: Drawing[][];
  selectedId: string | null;
  allLocked: boolean;
  /** True if new drawings are shown in all charts of the link group. */
  neueSynchron: boolean;
  addDrawing(drawing: NewDrawing): string;
  removeDrawing(id: string): void;
  /**
   * Changes a drawing. With `verlauf: false`, no undo step is added. A drag uses this for each move, and adds a single
   * undo step by calling `merkeVerlauf` at its start.
   */
  updateDrawing(id: string, patch: Partial<Drawing>, options?: { verlauf?: boolean }): void;
  selectDrawing(id: string | null): void;
  toggleLockAll(): void;
  /**
   * Removes the drawings for which `isMeant` returns true. When the user clears the drawings from the menu, each open
   * chart calls this for the drawings that it shows.
   */
  clear(isMeant: (drawing: Drawing) => boolean): void;
  clearAll(): void;
  merkeVerlauf(): void;
  rueckgaengig(): void;
  wiederholen(): void;
  setzeNeueSynchron(value: unknown): void;
}

/** The last edit that began or extended an undo step. */
let lastHistoryUpdate: { id: string; zeit: number } | null = null;
let drawnInThisRun = 0;
let isClearing = false;

export const DrawingsStore = createPersistedStore<DrawingsState>(
  {
    key: "brantel-drawings-v2",
    version: 2,
    writeDelayMs: 200,
    stored: ({ drawings }) => ({ drawings }),
    merge: (stored, initial) => ({
      ...initial,
      drawings:
        isRecord(stored) && Array.isArray(stored.drawings)
          ? stored.drawings.filter(isValidDrawing).map(withSoundStyle)
          : [],
    }),
  },
  (set) => ({
    drawings: [],
    vergangenheit: [],
    zukunft: [],
    selectedId: null,
    allLocked: false,
    neueSynchron: true,
    addDrawing: (drawing) => {
      lastHistoryUpdate = null;
      const id = newDrawingId();
      set((state) => {
        const added = { ...drawing, sync: drawing.sync ?? state.neueSynchron, id, createdAt: worldTime() };
        return { ...withUndoStep(state), drawings: [...state.drawings, added], selectedId: id };
      });
      return id;
    },
    removeDrawing: (id) =>
      set((state) => {
        const drawings = state.drawings.filter((drawing) => drawing.id !== id);
        if (drawings.length === state.drawings.length) return state;
        return { ...withUndoStep(state), drawings, selectedId: state.selectedId === id ? null : state.selectedId };
      }),
    updateDrawing: (id, patch, { verlauf = true } = {}) =>
      set((state) => {
        if (!state.drawings.some((drawing) => drawing.id === id)) return state;
        const drawings = state.drawings.map((drawing) => (drawing.id === id ? { ...drawing, ...patch } : drawing));
        return verlauf && opensUndoStep(id) ? { ...withUndoStep(state), drawings } : { drawings };
      }),
    selectDrawing: (selectedId) => set({ selectedId }),
    toggleLockAll: () => set(({ allLocked }) => ({ allLocked: !allLocked })),
    clear: (isMeant) =>
      set((state) => {
        const drawings = state.drawings.filter((drawing) => !isMeant(drawing));
        if (drawings.length === state.drawings.length) return state;
        return { ...(joinsClearing() ? {} : withUndoStep(state)), drawings, selectedId: null };
      }),
    clearAll: () => set((state) => ({ ...withUndoStep(state), drawings: [], selectedId: null })),
    merkeVerlauf: () => {
      lastHistoryUpdate = null;
      set(withUndoStep);
    },
    rueckgaengig: () =>
      set((state) => {
        const restored = state.vergangenheit.at(-1);
        if (!restored) return state;
        const vergangenheit = state.vergangenheit.slice(0, -1);
        return { ...withDrawings(state, restored), vergangenheit, zukunft: [...state.zukunft, state.drawings] };
      }),
    wiederholen: () =>
      set((state) => {
        const restored = state.zukunft.at(-1);
        if (!restored) return state;
        const vergangenheit = [...state.vergangenheit, state.drawings];
        return { ...withDrawings(state, restored), vergangenheit, zukunft: state.zukunft.slice(0, -1) };
      }),
    setzeNeueSynchron: (value) => set({ neueSynchron: value === true }),
  }),
);

registerServerCopy(
  listCopy({
    name: DRAWINGS_WORKSPACE,
    store: DrawingsStore,
    read: (state) => state.drawings,
    // Delete all undo steps, because their lists lack the drawings that came from the server. An undo would delete
    // these drawings on the server, too.
    replace: (drawings) =>
      DrawingsStore.setState((state) => ({
        ...withDrawings(state, drawings.map(withSoundStyle)),
        vergangenheit: [],
        zukunft: [],
      })),
    isValid: isValidDrawing,
    idOf: (drawing) => drawing.id,
    tooLarge: (drawings) => t("sync.drawingsFull", { symbols: busiestSymbols(drawings) }),
  }),
);

function withDrawings({ selectedId }: DrawingsState, drawings: Drawing[]) {
  lastHistoryUpdate = null;
  return { drawings, selectedId: drawings.some((drawing) => drawing.id === selectedId) ? selectedId : null };
}

function withUndoStep({ vergangenheit, drawings }: DrawingsState) {
  return { vergangenheit: [...vergangenheit, drawings].slice(-DRAWING_HISTORY_LIMIT), zukunft: [] };
}

/**
 * Returns true if another chart has just called `clear` for the same command. The command clears all open charts at the
 * same moment, and that must be a single undo step.
 */
function joinsClearing(): boolean {
  if (isClearing) return true;
  isClearing = true;
  queueMicrotask(() => {
    isClearing = false;
  });
  return false;
}

function opensUndoStep(id: string): boolean {
  const zeit = worldTime();
  const continues = lastHistoryUpdate?.id === id && zeit - lastHistoryUpdate.zeit < DRAWING_COALESCE_MS;
  lastHistoryUpdate = { id, zeit };
  return !continues;
}

function newDrawingId(): string {
  drawnInThisRun += 1;
  return `dw-${worldTime()}-${drawnInThisRun}`;
}

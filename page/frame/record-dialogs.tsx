import { LazyDialog } from "../controls/LazyDialog";
import { KiWarumStore } from "../info/ki/ki-warum-store";
import { closeNote, NoteDeskStore } from "../state/notes/note-desk";

/**
 * Each dialog in this file shows details of one position or trade. It is opened through its own store, by the component
 * that shows the position or trade.
 */

export function AiReasons() {
  const isOpen = KiWarumStore((state) => state.offenId !== null);
  const dialog = { open: isOpen, onClose: KiWarumStore.getState().schliesse };
  return <LazyDialog load={loadReasons} dialog={dialog} />;
}

export function PositionNote() {
  const request = NoteDeskStore((state) => state.request);
  return <LazyDialog load={loadNote} dialog={{ open: request !== null, onClose: closeNote, request }} />;
}

const loadReasons = async () => (await import("../info/ki/AiWhyDialog")).AiWhyDialog;
const loadNote = async () => (await import("../positions/notes/NoteDialog")).NoteDialog;

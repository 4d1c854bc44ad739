import { LazyDialog } from "../controls/LazyDialog";
import { KiWarumStore } from "../info/ki/ki-warum-store";
import { closeNote, NoteDeskStore } from "../state/notes/note-desk";

/**
 * The dialogs in this file show details of one record. Each is opened through its own store, by the component that
 * shows the record.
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

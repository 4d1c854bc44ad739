import { PencilLine } from "lucide-react";
import { type NoteRequest, openNote } from "../../state/notes/note-desk";
import { useT } from "../../texts";
import { IconButton } from "../../ui";

interface Props extends NoteRequest {
  klein?: boolean;
}

/** A button that opens the editor for a note about a position, or about its symbol. */
export function PositionNoteEditor({ klein = false, ...request }: Props) {
  const t = useT();
  return (
    <IconButton
      size={klein ? "small" : "normal"}
      icon={<PencilLine />}
      label={t("positions.notizTitel")}
      onClick={() => openNote(request)}
    />
  );
}

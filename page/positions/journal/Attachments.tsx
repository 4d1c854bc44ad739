import { Camera } from "lucide-react";
import type { ReactNode } from "react";
import type { JournalNote, JournalPosition, JournalScreenshot } from "../../state/server/journal-routes";
import { worldTime } from "../../state/when";
import { useT } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { Button } from "../../ui";
import styles from "./Attachments.module.css";
import { type JournalIndex, type PositionNotes, pictureName } from "./journal-rules";

interface Props {
  pictures: readonly JournalScreenshot[];
  notes: PositionNotes;
  onPicture: (picture: JournalScreenshot) => void;
}

/** Returns the pictures and notes of a position, to be shown below its row, or null if there are none. */
export function attachedTo(position: JournalPosition, index: JournalIndex, onPicture: Props["onPicture"]): ReactNode {
  const now = worldTime();
  const pictures = index.screenshotsForPosition(position, now);
  const notes = index.matchJournalNotes(position, now);
  if (pictures.length === 0 && !notes.eigene && notes.weitere.length === 0) return null;
  return <Attachments pictures={pictures} notes={notes} onPicture={onPicture} />;
}

function Attachments({ pictures, notes: { eigene, weitere }, onPicture }: Props) {
  const t = useT();
  return (
    <div className={styles.attached}>
      {pictures.map((picture) => (
        <Button
          key={picture.id}
          size="small"
          icon={<Camera />}
          title={formatShortDateTime(picture.zeitMs)}
          onClick={() => onPicture(picture)}
        >
          {t(pictureName(picture))}
        </Button>
      ))}
      {eigene && <Note note={eigene} />}
      {weitere.map((note) => (
        <Note key={note.id} note={note} time={formatShortDateTime(note.zeitMs)} />
      ))}
    </div>
  );
}

const Note = ({ note: { notiz, tags }, time }: { note: JournalNote; time?: string }) => (
  <span className={styles.note}>
    {time && <time>{time} </time>}
    {notiz} <span className={styles.tags}>{tags.map((tag) => `#${tag}`).join(" ")}</span>
  </span>
);

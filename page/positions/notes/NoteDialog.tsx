import { Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import { refusalOf } from "../../../src/page-api/refusal";
import { useNameOfAccount } from "../../state/accounts/account-name";
import {
  draftKey,
  draftSentAt,
  forgetDraft,
  keepDraft,
  type NoteRequest,
  noteDraftSent,
  openedNote,
  storedDraft,
} from "../../state/notes/note-desk";
import { notesForTarget, parseNoteTags } from "../../state/notes/note-rules";
import { soonOrFailed } from "../../state/server/api-client";
import { type JournalNote, journalApi, type NewJournalNote } from "../../state/server/journal-routes";
import { isSame } from "../../state/storage/join";
import { worldTime } from "../../state/when";
import { useT } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { accountOf } from "../../trading/crypto/sending/exchange-commands";
import { Button, classes, Dialog, IconButton, Notice, TextArea, TextField } from "../../ui";
import { readNotes } from "../journal-records";
import styles from "./NoteDialog.module.css";

interface NoteDialogProps {
  open: boolean;
  request: NoteRequest | null;
  onClose(): void;
}

/** The editor for notes. Each time it opens, it restores the text that the user typed but didn't save. */
export function NoteDialog({ open, request, onClose }: NoteDialogProps) {
  return open && request && <Editor key={draftKey(request)} request={request} onClose={onClose} />;
}

const MAX_LENGTH = 4000;
const LISTED_DAYS = 30;
const MAX_LISTED = 10;

interface Message {
  ok: boolean;
  text: string;
}

function Editor({ request, onClose }: { request: NoteRequest; onClose(): void }) {
  const t = useT();
  const { quelle, kontoId, symbol, seite, positionKey } = request;
  const account = useNameOfAccount(quelle.startsWith("mt") ? kontoId : accountOf(kontoId), kontoId);
  const [{ draft, base, outdated }, setOpened] = useState(() => openedNote(request));
  const [isSaving, setSaving] = useState(false);
  const [message, setMessage] = useState<Message | null>(null);
  const [notes, changeNotes] = useNotes(request);
  const write = (patch: Partial<typeof draft>) => {
    const next = { ...draft, ...patch };
    setOpened({ draft: next, base, outdated });
    keepDraft(request, next, base);
  };
  const takeOutdated = (own: typeof draft) => {
    setOpened({ draft: own, base, outdated: null });
    keepDraft(request, own, base);
  };
  const isBlank = draft.text.trim() === "" && draft.tags.trim() === "";

  const save = async () => {
    const sentAt = draftSentAt(request);
    const note = {
      quelle,
      kontoId,
      symbol,
      zeitMs: Number.isFinite(request.zeitMs) ? Number(request.zeitMs) : (sentAt ?? worldTime()),
      notiz: draft.text.trim(),
      tags: parseNoteTags(draft.tags, seite),
      ...(positionKey && { positionKey }),
    };
    if (!positionKey && note.notiz === "" && note.tags.length <= 1) return;
    const stored = storedDraft(request);
    if (!isSame(stored, base)) {
      // The stored note was changed while this editor was open. Show the new text, so that it isn't overwritten unseen.
      setOpened({ draft: stored, base: stored, outdated: draft });
      return;
    }
    setSaving(true);
    try {
      // An earlier attempt may have reached the server. Look for its note, because saving again would add a second one.
      const taken = !positionKey && sentAt !== undefined ? await takenNote(note) : undefined;
      noteDraftSent(request, note.zeitMs);
      const answer = taken ? { ok: true, id: taken.id } : await journalApi.addNote(note);
      if (answer?.ok !== true) throw new Error("the note was not taken");
      forgetDraft(request);
      setMessage({ ok: true, text: t("positions.notizGespeichert") });
      const id = typeof answer.id === "string" || typeof answer.id === "number" ? answer.id : worldTime();
      const saved = { ...note, id: String(id), positionKey: positionKey ?? null };
      if (positionKey) {
        await deleteFormer(request, answer.id);
        onClose();
      } else {
        setOpened({ draft: base, base, outdated: null });
        changeNotes((list) => [saved, ...list.filter((other) => other.id !== saved.id)]);
      }
      request.onGespeichert?.(saved);
    } catch {
      setMessage({ ok: false, text: t("positions.notizFehler") });
    } finally {
      setSaving(false);
    }
  };

  const remove = async ({ id }: JournalNote) => {
    try {
      await journalApi.deleteNote(id).catch(unlessGone);
      changeNotes((list) => list.filter((note) => note.id !== id));
      setMessage(null);
    } catch {
      setMessage({ ok: false, text: t("positions.notizFehler") });
    }
  };

  const side = seite === "unbekannt" ? "" : seite === "long" ? " · Long" : " · Short";
  return (
    <Dialog
      open
      onClose={() => !isSaving && onClose()}
      title={`${symbol}${side}`}
      subtitle={account}
      closeLabel={t("common.close")}
      size="small"
      dismiss="anywhere"
      footer={
        <>
          {message && (
            <span role="status" className={classes(styles.message, message.ok ? styles.ok : styles.failed)}>
              {message.text}
            </span>
          )}
          <Button disabled={isSaving} onClick={onClose}>
            {t("common.close")}
          </Button>
          <Button variant="primary" busy={isSaving} disabled={!positionKey && isBlank} onClick={save}>
            {t("positions.notizSpeichern")}
          </Button>
        </>
      }
    >
      <div className={styles.editor}>
        {!positionKey && <Notes notes={notes} onRemove={remove} />}
        {outdated && (
          <Notice tone="warning">
            <p>{t("positions.notizNeuer")}</p>
            <p className={styles.outdated}>{[outdated.text, outdated.tags].filter(Boolean).join(" · ")}</p>
            <Button size="small" disabled={isSaving} onClick={() => takeOutdated(outdated)}>
              {t("positions.notizEntwurf")}
            </Button>
          </Notice>
        )}
        <TextArea
          hideLabel
          label={t("positions.notizTitel")}
          placeholder={t("positions.notizPlatzhalter")}
          rows={3}
          maxLength={MAX_LENGTH}
          autoFocus
          readOnly={isSaving}
          value={draft.text}
          onChange={(text) => write({ text })}
        />
        <TextField
          hideLabel
          label={t("positions.notizTags")}
          placeholder={t("positions.notizTags")}
          readOnly={isSaving}
          value={draft.tags}
          onChange={(tags) => write({ tags })}
        />
      </div>
    </Dialog>
  );
}

/**
 * Deletes the position's former note if the server has stored the new note beside it. Otherwise, the old text could be
 * shown again.
 */
async function deleteFormer({ neueste, vorbelegung }: NoteRequest, newId: unknown): Promise<void> {
  const { id } = (neueste ? neueste() : vorbelegung) ?? {};
  if (id && newId && id !== String(newId)) await soonOrFailed(journalApi.deleteNote(id)).catch(() => {});
}

/** Returns the note if the server has already stored it. Throws if the notes can't be read. */
async function takenNote({ zeitMs, notiz }: NewJournalNote): Promise<JournalNote | undefined> {
  const notes = readNotes(await journalApi.notes(LISTED_DAYS));
  if (!notes) throw new Error("the notes can't be read");
  return notes.find((note) => note.zeitMs === zeitMs && note.notiz === notiz);
}

/**
 * Ignores the error if the note to delete no longer exists, for example because an earlier request has deleted the note
 * but its answer was lost. Throws any other error again.
 */
function unlessGone(error: unknown): void {
  if (refusalOf(error)?.status !== 404) throw error;
}

type ChangeNotes = (change: (list: readonly JournalNote[]) => readonly JournalNote[]) => void;

/** The notes to list. Null while they are being loaded, undefined if they couldn't be loaded. */
type Listed = readonly JournalNote[] | null | undefined;

/** Loads the latest notes about the symbol. If the dialog edits the note of one position, loads no other notes. */
function useNotes(request: NoteRequest): [Listed, ChangeNotes] {
  const [notes, setNotes] = useState<Listed>(null);
  useEffect(() => {
    if (request.positionKey) return;
    // If the request fails, keep the notes that were saved meanwhile.
    const take = (loaded: readonly JournalNote[] | undefined) => setNotes((saved) => loaded ?? saved ?? undefined);
    journalApi.notes(LISTED_DAYS).then(
      (answer) => take(notesForTarget(readNotes(answer) ?? [], request)),
      () => take(undefined),
    );
  }, [request]);
  return [notes, (change) => setNotes((list) => change(list ?? []))];
}

function Notes({ notes, onRemove }: { notes: Listed; onRemove: (note: JournalNote) => void }) {
  const t = useT();
  if (notes === undefined) return null;
  if (notes === null) return <p className={styles.none}>…</p>;
  if (notes.length === 0) return <p className={styles.none}>{t("positions.notizKeine")}</p>;
  return (
    <ul className={styles.notes}>
      {notes.slice(0, MAX_LISTED).map((note) => (
        <li key={note.id}>
          <time className={styles.time}>{Number.isFinite(note.zeitMs) && formatShortDateTime(note.zeitMs)}</time>
          <span className={styles.text}>
            {note.notiz} <span className={styles.tags}>{note.tags.map((tag) => `#${tag}`).join(" ")}</span>
          </span>
          <IconButton
            size="small"
            icon={<Trash2 />}
            label={t("positions.notizLoeschen")}
            onClick={() => onRemove(note)}
          />
        </li>
      ))}
    </ul>
  );
}

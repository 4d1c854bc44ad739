import { Pencil, Trash2, X } from "lucide-react";
import { useEffect, useState } from "react";
import { type Lookup, useT } from "../../texts";
import { dateLocale } from "../../texts/times";
import {
  Button,
  Checkbox,
  ConfirmDialog,
  EmptyState,
  IconButton,
  MovableDialog,
  Notice,
  Tabs,
  TextField,
} from "../../ui";
import type { ShellDialogProps } from "../shell-store";
import { applySavedLayout } from "../workspace/apply-saved-layout";
import { readLiveLayout } from "../workspace/live-layout";
import { FORMER_ID, type SavedLayout, SavedLayoutsStore, symbolSnapshot } from "../workspace/saved-layouts-store";
import styles from "./SavedLayoutsDialog.module.css";

type Tab = "save" | "manage";

export function SavedLayoutsDialog({ open, onClose, view }: ShellDialogProps) {
  const t = useT();
  const first: Tab = view === "manage" ? "manage" : "save";
  const [tab, setTab] = useState(first);
  useEffect(() => {
    if (open) setTab(first);
  }, [open, first]);
  const [name, setName] = useState("");
  const [withSymbols, setWithSymbols] = useState(true);
  const [error, setError] = useState<string | null>(null);
  const [newest, setNewest] = useState<string | null>(null);
  const count = SavedLayoutsStore((state) => state.layouts.length);

  const save = () => {
    const dockModel = readLiveLayout("dock");
    if (!name.trim()) return setError("layouts.errName");
    if (!dockModel) return setError("layouts.errSnapshot");
    const id = SavedLayoutsStore.getState().save({
      name: name.trim(),
      dockModel,
      includesSymbols: withSymbols,
      symbolSnapshot: symbolSnapshot(withSymbols),
    });
    if (id === null) return setError("layouts.errStorage");
    setError(null);
    setNewest(id);
    setName("");
    setTab("manage");
  };

  return (
    <MovableDialog
      open={open}
      onClose={onClose}
      positionId="layouts"
      dragHint={t("fenster.ziehenHint")}
      dismiss="anywhere"
      title={t("layouts.title")}
      closeLabel={t("common.close")}
      footer={
        <>
          <Button onClick={onClose}>{t("common.close")}</Button>
          {tab === "save" && (
            <Button variant="primary" disabled={!name.trim()} onClick={save}>
              {t("common.save")}
            </Button>
          )}
        </>
      }
    >
      <Tabs
        label={t("layouts.title")}
        value={tab}
        onChange={setTab}
        tabs={[
          { value: "save", label: t("layouts.tabSave") },
          { value: "manage", label: t("layouts.tabManage") + (count > 0 ? ` (${count})` : "") },
        ]}
      >
        {tab === "manage" ? (
          <SavedLayouts newest={newest} onOpened={onClose} />
        ) : (
          <div className={styles.save}>
            <TextField
              label={t("layouts.nameLabel")}
              placeholder="z.B. Mein Scalper Setup"
              value={name}
              onChange={setName}
              autoFocus
              onKeyDown={(event) => event.key === "Enter" && save()}
            />
            <Checkbox
              label={t("layouts.includeSymbols")}
              hint={t("layouts.includeSymbolsHint")}
              checked={withSymbols}
              onChange={setWithSymbols}
            />
            <p className={styles.note}>{t("layouts.saveHint")}</p>
            {error && <Notice tone="danger">{t(error)}</Notice>}
          </div>
        )}
      </Tabs>
    </MovableDialog>
  );
}

interface LayoutsProps {
  /** The id of the layout that was just saved. The list scrolls to this layout when it appears. */
  newest: string | null;
  onOpened(): void;
}

function SavedLayouts({ newest, onOpened }: LayoutsProps) {
  const t = useT();
  const { layouts, remove, rename } = SavedLayoutsStore();
  const [deleting, setDeleting] = useState<string | null>(null);
  const asked = layouts.find(({ id }) => id === deleting);
  if (layouts.length === 0) return <EmptyState title={t("layouts.empty")} />;
  return (
    <ul className={styles.layouts}>
      {layouts.map((layout) => (
        <SavedLayoutRow
          key={layout.id}
          layout={layout}
          isNewest={layout.id === newest}
          onOpen={() => {
            applySavedLayout(layout.id);
            onOpened();
          }}
          onRename={(name) => rename(layout.id, name)}
          onDelete={() => setDeleting(layout.id)}
        />
      ))}
      <ConfirmDialog
        open={asked !== undefined}
        danger
        title={t("common.delete")}
        confirmLabel={t("common.delete")}
        cancelLabel={t("common.cancel")}
        onCancel={() => setDeleting(null)}
        onConfirm={() => {
          if (asked) remove(asked.id);
          setDeleting(null);
        }}
      >
        <p>{asked && nameOf(asked, t)}</p>
        <p>{t("layouts.confirmDelete")}</p>
      </ConfirmDialog>
    </ul>
  );
}

const nameOf = ({ id, name }: SavedLayout, t: Lookup) => (id === FORMER_ID ? t("layouts.former") : name);

interface RowProps {
  layout: SavedLayout;
  isNewest: boolean;
  onOpen(): void;
  onRename(name: string): void;
  onDelete(): void;
}

const scrollToRow = (row: HTMLElement | null) => row?.scrollIntoView({ block: "nearest" });

function SavedLayoutRow({ layout, isNewest, onOpen, onRename, onDelete }: RowProps) {
  const t = useT();
  const [draft, setDraft] = useState<string | null>(null);
  const name = nameOf(layout, t);
  if (draft !== null) {
    const finish = () => {
      if (!draft.trim()) return;
      onRename(draft.trim());
      setDraft(null);
    };
    return (
      <li className={styles.layout}>
        <TextField
          className={styles.name}
          label={t("layouts.nameLabel")}
          hideLabel
          autoFocus
          value={draft}
          onChange={setDraft}
          data-takes-escape
          onKeyDown={(event) => {
            if (event.key === "Enter") finish();
            if (event.key === "Escape") setDraft(null);
          }}
        />
        <Button onClick={finish}>OK</Button>
        <IconButton label={t("common.cancel")} icon={<X />} onClick={() => setDraft(null)} />
      </li>
    );
  }
  return (
    <li ref={isNewest ? scrollToRow : undefined} className={styles.layout}>
      <div className={styles.name}>
        {name}
        <div className={styles.note}>
          {new Date(layout.createdAt).toLocaleDateString(dateLocale())}
          {layout.includesSymbols && ` · ${t("layouts.withSymbols")}`}
        </div>
      </div>
      <div className={styles.actions}>
        <Button size="small" onClick={onOpen}>
          {t("common.open")}
        </Button>
        <IconButton size="small" label={t("common.edit")} icon={<Pencil />} onClick={() => setDraft(name)} />
        <IconButton size="small" label={t("common.delete")} icon={<Trash2 />} onClick={onDelete} />
      </div>
    </li>
  );
}

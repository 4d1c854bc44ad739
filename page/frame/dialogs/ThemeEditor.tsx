import { Trash2 } from "lucide-react";
import { useRef, useState } from "react";
import { FORMER_THEME_ID, type SavedTheme, SettingsStore } from "../../state/settings-store";
import { expandShortHex, HEX_COLOR_PATTERN } from "../../state/theme/theme-colors";
import { THEME_EDITOR_FIELDS } from "../../state/theme/theme-palettes";
import { useT } from "../../texts";
import { Button, ColorField, ConfirmDialog, IconButton, Notice, Segmented, TextField } from "../../ui";
import styles from "./ThemeEditor.module.css";
import { exportTheme, readThemeFile } from "./theme-file";

/** Edits the user's own theme. The terminal shows each change immediately. */
export function ThemeEditor() {
  const t = useT();
  const { customTheme, setCustomThemeBase, resetCustomTheme, setCustomThemeColor } = SettingsStore();
  return (
    <div className={styles.editor}>
      <p>{t("themeEditor.intro")}</p>
      <div className={styles.row}>
        {t("themeEditor.base")}:
        <Segmented
          label={t("themeEditor.base")}
          size="small"
          value={customTheme.base}
          onChange={setCustomThemeBase}
          options={[
            { value: "dark", label: t("themeEditor.baseDark") },
            { value: "light", label: t("themeEditor.baseLight") },
          ]}
        />
        <Button size="small" onClick={() => resetCustomTheme("dark")}>
          {t("themeEditor.resetDark")}
        </Button>
        <Button size="small" onClick={() => resetCustomTheme("light")}>
          {t("themeEditor.resetLight")}
        </Button>
      </div>
      {THEME_EDITOR_FIELDS.map((group) => (
        <fieldset key={group.titleKey} className={styles.group}>
          <legend>{t(group.titleKey)}</legend>
          {group.fields.map(({ key, labelKey, alpha }) => (
            <ThemeColorField
              key={key}
              label={t(labelKey)}
              value={customTheme[key]}
              alpha={alpha}
              onChange={(value) => setCustomThemeColor(key, value)}
            />
          ))}
        </fieldset>
      ))}
      <Transfer />
      <SavedThemes />
    </div>
  );
}

interface ColorFieldProps {
  label: string;
  value: string;
  /**
   * True if the colour can be partly transparent. The user must then type the colour, because the system's colour
   * picker doesn't support transparency.
   */
  alpha: boolean;
  onChange(value: string): void;
}

function ThemeColorField({ label, value, alpha, onChange }: ColorFieldProps) {
  const pending = useRef({ frame: 0, value });
  // The colour picker reports every mouse move, and each change redraws the whole terminal. So apply only one change
  // per frame.
  const pick = (picked: string) => {
    pending.current.value = picked;
    pending.current.frame ||= requestAnimationFrame(() => {
      pending.current.frame = 0;
      onChange(pending.current.value);
    });
  };
  const plain = !alpha && HEX_COLOR_PATTERN.test(value.trim());
  return (
    <div className={styles.colour}>
      {plain ? (
        <ColorField label={label} hideLabel value={expandShortHex(value.trim())} onChange={pick} />
      ) : (
        <span className={styles.swatch} style={{ background: value }} />
      )}
      <span className={styles.name}>{label}</span>
      <TextField label={label} hideLabel value={value} onChange={onChange} />
    </div>
  );
}

function Transfer() {
  const t = useT();
  const { customTheme, setCustomTheme, saveCustomTheme } = SettingsStore();
  const [name, setName] = useState("");
  const [failed, setFailed] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  const save = () => {
    saveCustomTheme(name.trim());
    setName("");
  };
  const read = async (file: File | undefined) => {
    if (!file) return;
    setFailed(false);
    const theme = await readThemeFile(file, SettingsStore.getState().customTheme);
    if (theme) setCustomTheme(theme);
    else setFailed(true);
  };
  return (
    <>
      <div className={styles.row}>
        <TextField
          label={t("themeEditor.save")}
          hideLabel
          placeholder={t("themeEditor.savePlaceholder")}
          value={name}
          onChange={setName}
        />
        <Button disabled={!name.trim()} onClick={save}>
          {t("themeEditor.save")}
        </Button>
        <Button onClick={() => exportTheme(customTheme)}>{t("themeEditor.export")}</Button>
        <Button onClick={() => chooser.current?.click()}>{t("themeEditor.import")}</Button>
        <input
          ref={chooser}
          type="file"
          hidden
          accept="application/json,.json"
          onChange={(event) => {
            void read(event.target.files?.[0]);
            // Clear the field, so that the user can choose the same file again.
            event.target.value = "";
          }}
        />
      </div>
      {failed && <Notice tone="danger">{t("themeEditor.importError")}</Notice>}
    </>
  );
}

function SavedThemes() {
  const t = useT();
  const { savedThemes, loadSavedTheme, deleteSavedTheme } = SettingsStore();
  const [deleting, setDeleting] = useState<string | null>(null);
  const asked = savedThemes.find(({ id }) => id === deleting);
  const nameOf = ({ id, name }: Omit<SavedTheme, "theme">) => (id === FORMER_THEME_ID ? t("themeEditor.former") : name);
  return (
    <fieldset className={styles.group}>
      <legend>{t("themeEditor.savedTitle")}</legend>
      {savedThemes.length === 0 && <p>{t("themeEditor.noSaved")}</p>}
      {savedThemes.map(({ id, name, theme }) => (
        <div key={id} className={styles.saved}>
          {[theme.accent, theme.bullColor, theme.bearColor, theme.bgBase].map((colour, index) => (
            <span key={index} className={styles.swatch} style={{ background: colour }} />
          ))}
          <span className={styles.name}>{nameOf({ id, name })}</span>
          <Button size="small" onClick={() => loadSavedTheme(id)}>
            {t("themeEditor.load")}
          </Button>
          <IconButton size="small" label={t("common.delete")} icon={<Trash2 />} onClick={() => setDeleting(id)} />
        </div>
      ))}
      <ConfirmDialog
        open={asked !== undefined}
        title={t("common.delete")}
        confirmLabel={t("common.delete")}
        cancelLabel={t("common.cancel")}
        danger
        onCancel={() => setDeleting(null)}
        onConfirm={() => {
          if (asked) deleteSavedTheme(asked.id);
          setDeleting(null);
        }}
      >
        <p>{asked && nameOf(asked)}</p>
        <p>{t("themeEditor.deleteConfirm")}</p>
      </ConfirmDialog>
    </fieldset>
  );
}

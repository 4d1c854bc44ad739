import { useT } from "../../../texts";
import { Button, LoadingState, Notice, Section, TextField } from "../../../ui";
import { FIELDS, type FieldName, textIn, typedIn } from "./automation-settings";
import { useAutomation } from "./use-automation";
import styles from "./WhaleAutomation.module.css";
import { WhaleBacktest } from "./WhaleBacktest";

/** Whether and how the server trades along with large traders by itself. */
export function WhaleAutomation() {
  const t = useT();
  const { settings, isOld, edits, saving, edit, save } = useAutomation();
  if (!settings)
    return isOld ? <Notice>{t("walAuto.nichtErreichbar")}</Notice> : <LoadingState title={t("app.loading")} />;
  const { automatikAn, ausfuehrungBereit } = settings;
  /** Why the server can't be asked to keep it. */
  const faultOf = (name: FieldName) => {
    const text = edits[name];
    const typed = text === undefined ? null : typedIn(name, text);
    if (!typed || typed.is === "number") return undefined;
    return typed.is === "empty" ? t("typed.whole") : t(`typed.${typed.why.art}`, { ...typed.why });
  };
  const state = { busy: saving.state === "saving", disabled: isOld };
  return (
    <Section
      title={t("walAuto.titel")}
      actions={
        <Button
          {...state}
          size="small"
          role="switch"
          aria-checked={automatikAn}
          className={automatikAn ? styles.on : undefined}
          onClick={({ detail }) => detail < 2 && void save(!automatikAn)}
        >
          {t(automatikAn ? "walAuto.an" : "walAuto.aus")}
        </Button>
      }
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          void save(automatikAn);
        }}
      >
        {isOld && <Notice tone="warning">{t("walAuto.nichtErreichbar")}</Notice>}
        {!ausfuehrungBereit && <Notice tone="warning">{t("walAuto.ausfuehrungFehlt")}</Notice>}
        <div className={styles.fields}>
          {FIELDS.map(([name, label]) => (
            <TextField
              key={name}
              label={t(label)}
              inputMode="numeric"
              error={faultOf(name)}
              // The answer takes the place of all that was typed.
              readOnly={state.busy}
              value={textIn(name, settings, edits)}
              onChange={(text) => edit(name, text)}
            />
          ))}
        </div>
        <div className={styles.line}>
          <Button type="submit" {...state}>
            {t(saving.state === "saving" ? "walAuto.speichert" : "walAuto.speichern")}
          </Button>
          <span className={styles.note}>{t("walAuto.positionsHinweis")}</span>
        </div>
        <SaveNotice state={saving.state} />
      </form>
      <WhaleBacktest />
    </Section>
  );
}

const SAVE_TEXTS = {
  saved: ["success", "walAuto.gespeichert"],
  wrongInput: ["danger", "walAuto.eingabeFehler"],
  refused: ["danger", "walAuto.speicherFehler"],
  unclear: ["warning", "walAuto.unklar"],
} as const;

function SaveNotice({ state }: { state: string }) {
  const t = useT();
  if (!(state in SAVE_TEXTS)) return null;
  const [tone, text] = SAVE_TEXTS[state as keyof typeof SAVE_TEXTS];
  return (
    <div role="status">
      <Notice tone={tone}>{t(text)}</Notice>
    </div>
  );
}

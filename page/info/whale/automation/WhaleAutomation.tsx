import { useT } from "../../../texts";
import { Button, LoadingState, MONEY, Notice, NumberField, Section, typedText } from "../../../ui";
import { FIELDS, rulesOf, textIn } from "./automation-settings";
import { useAutomation } from "./use-automation";
import styles from "./WhaleAutomation.module.css";
import { WhaleBacktest } from "./WhaleBacktest";

/** Shows the settings of the automatic trading, in which the server copies the trades of large traders. */
export function WhaleAutomation() {
  const t = useT();
  const { settings, isOld, edits, saving, edit, save } = useAutomation();
  if (!settings)
    return isOld ? <Notice>{t("walAuto.nichtErreichbar")}</Notice> : <LoadingState title={t("app.loading")} />;
  const { automatikAn, ausfuehrungBereit } = settings;
  const isBusy = saving.state === "saving";
  return (
    <Section
      title={t("walAuto.titel")}
      actions={
        <Button
          busy={isBusy}
          disabled={isOld && !automatikAn}
          size="small"
          role="switch"
          aria-checked={automatikAn}
          className={automatikAn ? styles.on : undefined}
          onClick={() => void save(!automatikAn)}
          {...MONEY}
        >
          {t(automatikAn ? "walAuto.an" : "walAuto.aus")}
        </Button>
      }
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        {isOld && <Notice tone="warning">{t("walAuto.nichtErreichbar")}</Notice>}
        {!ausfuehrungBereit && <Notice tone="warning">{t("walAuto.ausfuehrungFehlt")}</Notice>}
        <div className={styles.fields}>
          {FIELDS.map(([name, label]) => (
            <NumberField
              key={name}
              label={t(label)}
              {...rulesOf(name)}
              // Lock the field while saving, because the server's answer will replace everything that was typed.
              readOnly={isBusy}
              value={textIn(name, settings, edits)}
              error={edits[name] === "" ? t("typed.whole") : undefined}
              onChange={(typed) => edit(name, typedText(typed))}
            />
          ))}
        </div>
        <div className={styles.line}>
          <Button type="submit" busy={isBusy} busyText={t("walAuto.speichert")} disabled={isOld}>
            {t("walAuto.speichern")}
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
  changed: ["warning", "walAuto.geaendert"],
  unsent: ["danger", "trade.tooLate"],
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

import { type FormEvent, useState } from "react";
import { useT } from "../../../texts";
import { Button, ConfirmDialog, Notice, TextField } from "../../../ui";
import { isUnreachable, messageOf } from "../protocol/whale-error";
import { CODE_LENGTH, KEY_EXISTS, setUpDevice } from "./set-up";
import styles from "./WhaleAlarm.module.css";

/** Registers this computer with the whale service. The user needs a one-time code. */
export function SetUpStep({ onDone }: { onDone: () => void }) {
  const t = useT();
  const [code, setCode] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const [asksForKey, setAsksForKey] = useState(false);
  const isShort = code.trim().length < CODE_LENGTH;

  const register = async (replacesKey = false) => {
    if (isBusy || isShort) return;
    setBusy(true);
    setFailure(null);
    setAsksForKey(false);
    try {
      await setUpDevice(code.trim(), replacesKey);
      onDone();
    } catch (error) {
      if (messageOf(error) === KEY_EXISTS) setAsksForKey(true);
      else setFailure(isUnreachable(error) ? t("whale.nichtGesendet") : `${t("whale.fehler")}: ${messageOf(error)}`);
    }
    setBusy(false);
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void register();
  };
  return (
    <form className={styles.block} onSubmit={submit}>
      <TextField
        label={t("whale.code")}
        hint={t("whale.codeHinweis")}
        placeholder={t("whale.codePlatzhalter")}
        value={code}
        onChange={setCode}
        disabled={isBusy}
      />
      {failure && <Notice tone="danger">{failure}</Notice>}
      <Button type="submit" busy={isBusy} disabled={isShort} {...(isShort && { title: t("whale.codeLaenge") })}>
        {t("whale.registrieren")}
      </Button>
      <ConfirmDialog
        open={asksForKey}
        title={t("whale.schluesselErsetzenTitel")}
        confirmLabel={t("whale.schluesselErsetzen")}
        cancelLabel={t("common.cancel")}
        onCancel={() => setAsksForKey(false)}
        onConfirm={() => void register(true)}
      >
        {t("whale.schluesselUnbrauchbar")}
      </ConfirmDialog>
    </form>
  );
}

import { type FormEvent, useState } from "react";
import { useT } from "../../../texts";
import { Button, Notice, TextField } from "../../../ui";
import { isUnreachable, messageOf } from "../protocol/whale-error";
import { CODE_LENGTH, KEY_EXISTS, setUpDevice } from "./set-up";
import styles from "./WhaleAlarm.module.css";

/** Registers this computer with the whale service by a one-time code. */
export function SetUpStep({ onDone }: { onDone: () => void }) {
  const t = useT();
  const [code, setCode] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const isShort = code.trim().length < CODE_LENGTH;

  const textOf = (error: unknown) => {
    if (isUnreachable(error)) return t("whale.nichtGesendet");
    const reason = messageOf(error);
    return reason === KEY_EXISTS ? t("whale.schluesselUnbrauchbar") : `${t("whale.fehler")}: ${reason}`;
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (isBusy || isShort) return;
    setBusy(true);
    setFailure(null);
    try {
      await setUpDevice(code.trim());
      onDone();
    } catch (error) {
      setFailure(textOf(error));
    }
    setBusy(false);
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
    </form>
  );
}

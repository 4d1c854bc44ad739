import { type FormEvent, useRef, useState } from "react";
import type { ApiError } from "../../state/server/api-client";
import { cryptoConnectionsApi } from "../../state/server/crypto-routes";
import { useT } from "../../texts";
import { Button, Marked, Notice, SecretField, TextField } from "../../ui";
import styles from "./connect.module.css";
import { type CloudState, connectErrorText, type ExchangeTarget, failureWords, unlinkExchange } from "./exchanges";
import { Footer, UnlinkButton } from "./parts";

const DEMO = "bitget-demo";
const NO_KEYS = { apiKey: "", apiSecret: "", passphrase: "" };

interface Props {
  target: ExchangeTarget;
  cloud: CloudState;
  onChanged(): void;
  onBack(): void;
  onClose(): void;
}

/**
 * Sends an exchange key to the server. What the user has typed is stored only in this component, so it is gone when the
 * view closes.
 */
export function CryptoKeyForm({ target, cloud, onChanged, onBack, onClose }: Props) {
  const t = useT();
  const [keys, setKeys] = useState(NO_KEYS);
  const [submitting, setSubmitting] = useState(false);
  const [error, setError] = useState<{ text: ReturnType<typeof connectErrorText>; wasLinked: boolean } | null>(null);
  /**
   * The list of linked exchanges that `cloud` contained when this form linked the exchange. The exchange is still
   * missing in this list. So until `cloud` contains a new list, the form shows the exchange as linked.
   */
  const [listWhenLinked, setListWhenLinked] = useState<ReadonlySet<string> | null>(null);
  // `cloud` can change while a request is running, so read the newest list of linked exchanges from this ref.
  const known = useRef(cloud.connectedExchanges);
  known.current = cloud.connectedExchanges;
  const [nurLesen, setNurLesen] = useState(false);
  const [passphraseMissed, setPassphraseMissed] = useState(false);
  // Until the server has said which exchanges need a passphrase, expect it for the two that are known to need one.
  const expectsPassphrase = cloud.loaded
    ? cloud.requiresPassphrase.has(target.id)
    : target.id === "bitget" || target.id === DEMO;
  const needsPassphrase = expectsPassphrase || passphraseMissed;
  const isLinked = cloud.connectedExchanges.has(target.id) || listWhenLinked === cloud.connectedExchanges;

  /**
   * Sends a request. `done` is called even if the user has left the view, because the server's state has changed
   * anyway.
   */
  const ask = async <T,>(request: () => Promise<T>, done: (answer: T) => void, errorText: typeof connectErrorText) => {
    setSubmitting(true);
    setError(null);
    try {
      done(await request());
    } catch (failure) {
      setError({ text: errorText(failure as ApiError), wasLinked: isLinked });
    }
    // Also reload after a failure, because the request may have succeeded and only its answer was lost.
    onChanged();
    setSubmitting(false);
  };

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (submitting) return;
    const apiKey = keys.apiKey.trim();
    const apiSecret = keys.apiSecret.trim();
    const passphrase = keys.passphrase.trim();
    if (!apiKey || !apiSecret || (needsPassphrase && !passphrase)) {
      setError({ text: ["connectDialog.errorValidation"], wasLinked: isLinked });
      return;
    }
    const body = { exchange: target.id, apiKey, apiSecret, ...(needsPassphrase ? { passphrase } : {}) };
    void ask(
      () => cryptoConnectionsApi.connect(body),
      (answer) => {
        setNurLesen(answer?.nurLesen === true);
        setKeys(NO_KEYS);
        setListWhenLinked(known.current);
      },
      (failure) => {
        if (failure.data?.error === "passphrase_required") setPassphraseMissed(true);
        return connectErrorText(failure);
      },
    );
  };
  const disconnect = () => {
    // Clear the fields. They still contain the keys if the answer to the submission was lost.
    setKeys(NO_KEYS);
    return ask(
      () => unlinkExchange(target.id),
      () => setListWhenLinked(null),
      (failure) => ["connectDialog.errorDisconnectFailed", { msg: failureWords(failure) }],
    );
  };

  // A request can succeed although its answer is lost. So hide the error if the exchange has been linked or unlinked
  // since the error occurred.
  const errorBox = error?.wasLinked === isLinked && <Notice tone="danger">{t(...error.text)}</Notice>;
  const back = (
    <Button onClick={onBack}>
      <Marked text={t("connectDialog.back")} />
    </Button>
  );
  if (isLinked) {
    return (
      <div className={styles.view}>
        <Connected target={target} isReadOnly={nurLesen} />
        {errorBox}
        <Footer>
          {back}
          <UnlinkButton
            name={target.name}
            label={t("connectDialog.cryptoDisconnect")}
            busy={submitting}
            onUnlink={() => void disconnect()}
          />
          {/*
           * This button is in the place of the "connect" button, so that a double click doesn't unlink the exchange
           * again.
           */}
          <Button variant="primary" onClick={onClose}>
            {t("connectDialog.doneButton")}
          </Button>
        </Footer>
      </div>
    );
  }

  const field = (name: keyof typeof NO_KEYS, id: string, text: string) => ({
    id: `cf-${target.id}-${id}`,
    label: t(`connectDialog.${text}`),
    placeholder: t(`connectDialog.${text}Placeholder`),
    value: keys[name],
    onChange: (value: string) => setKeys((current) => ({ ...current, [name]: value })),
  });
  const secret = { showLabel: t("connectDialog.anzeigen"), hideSecretLabel: t("connectDialog.verbergen") };
  return (
    <form className={styles.view} onSubmit={submit}>
      {!target.featured && (
        <Notice tone="warning">
          <Marked text={`⚠ ${t("connectDialog.communityWarning")}`} />
        </Notice>
      )}
      <Steps target={target} />
      <TextField autoFocus {...field("apiKey", "api-key", "cryptoApiKey")} />
      <SecretField {...secret} {...field("apiSecret", "api-secret", "cryptoApiSecret")} />
      {needsPassphrase && <SecretField {...secret} {...field("passphrase", "passphrase", "cryptoPassphrase")} />}
      <p className={styles.note}>{t("connectDialog.cryptoSecurityNote")}</p>
      <p className={styles.note}>
        <Marked text={`ℹ ${t("connectDialog.cryptoSyncHint")}`} />
      </p>
      {errorBox}
      <Footer>
        {back}
        <Button type="submit" variant="primary" disabled={submitting}>
          {t(submitting ? "connectDialog.submitting" : "connectDialog.cryptoSubmit")}
        </Button>
      </Footer>
    </form>
  );
}

function Connected({ target, isReadOnly }: { target: ExchangeTarget; isReadOnly: boolean }) {
  const t = useT();
  return (
    <Notice tone="success">
      <strong>
        <Marked text={`✓ ${t("connectDialog.cryptoConnectedTitle", { name: target.name })}`} />
      </strong>
      <p>{t(target.id === DEMO ? "connectDialog.demoConnectedBody" : "connectDialog.cryptoConnectedBody")}</p>
      {isReadOnly && (
        <p>
          <Marked text={`ℹ ${t("connectDialog.utaNurLesen")}`} />
        </p>
      )}
    </Notice>
  );
}

function Steps({ target }: { target: ExchangeTarget }) {
  const t = useT();
  const demo = target.id === DEMO;
  const first = demo
    ? [t("connectDialog.demoStep1")]
    : [t("connectDialog.cryptoStep1", { name: target.name }), t("connectDialog.cryptoStep2")];
  return (
    <Notice>
      <strong>{t("connectDialog.cryptoStepTitle")}</strong>
      <ol className={styles.steps}>
        {first.map((step) => (
          <li key={step}>{step}</li>
        ))}
        <li>{t("connectDialog.cryptoStep3")}</li>
        <li className={styles.emphasis}>
          <Marked text={t("connectDialog.cryptoStep4")} />
        </li>
      </ol>
      {demo && (
        <p>
          <Marked text={`ℹ ${t("connectDialog.demoHinweisKlassisch")}`} />
        </p>
      )}
    </Notice>
  );
}

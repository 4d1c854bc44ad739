/*
 * Lists what the user still has to do for MetaTrader 4 accounts in the state `ea_required`.
 * `waitingForHelper` splits them in two: an account whose Expert Advisor couldn't be installed
 * gets a notice of its own with its label, while the others share a single notice. If no account
 * waits, nothing is shown.
 */
import type { BridgeConnection } from "../../../src/page-api/types";
import { useT } from "../../texts";
import { Marked, Notice } from "../../ui";
import { waitingForHelper } from "./bridge-rules";
import styles from "./connect.module.css";

/** Tells the user how to start the bridge's Expert Advisor in MetaTrader 4, if an account still waits for it. */
export function Mt4EaHelp({ connections }: { connections: readonly BridgeConnection[] }) {
  const t = useT();
  const { failed, others } = waitingForHelper(connections);
  // One account with the note "installed" or "updated" is enough for the confirmation in the
  // shared notice, even if another account in `others` has no such note.
  const installed = others.some(({ eaNote }) => eaNote === "installed" || eaNote === "updated");
  return (
    <>
      {failed.map(({ id, label }) => (
        <Notice key={id} tone="warning">
          <strong>
            {label && `${label}: `}
            {t("connectDialog.mt4EaFailHeading")}
          </strong>
          <Steps keys={["mt4EaFailStep1", "mt4EaFailStep2", "mt4EaFailStep3"]} />
        </Notice>
      ))}
      {others.length > 0 && (
        <Notice tone="warning">
          <strong>{t("connectDialog.mt4EaHeading")}</strong>
          {installed && (
            <p className={styles.up}>
              <Marked text={t("connectDialog.mt4EaInstalledOk")} />
            </p>
          )}
          <Steps keys={["mt4EaStep1", "mt4EaStepRefresh", "mt4EaStepOptions", "mt4EaStep2", "mt4EaStep3"]} />
          <p className={styles.note}>{t("connectDialog.mt4EaFootnote")}</p>
        </Notice>
      )}
    </>
  );
}

/**
 * The keys come without the prefix "connectDialog.", which is added here. They also serve as React
 * keys, so a list must not contain the same one twice.
 */
function Steps({ keys }: { keys: readonly string[] }) {
  const t = useT();
  return (
    <ol className={styles.steps}>
      {keys.map((key) => (
        <li key={key}>{t(`connectDialog.${key}`)}</li>
      ))}
    </ol>
  );
}

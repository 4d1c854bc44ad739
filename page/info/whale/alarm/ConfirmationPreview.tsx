import { usePanelFits } from "../../../controls/panel-fit";
import { useT } from "../../../texts";
import { Button, Notice } from "../../../ui";
import type { Confirmation } from "../protocol/confirmation";
import type { WhaleClient } from "../protocol/whale-client";
import { cancelConfirmation, type Outcome, SentConfirmations, sendConfirmation } from "./confirmation-desk";
import { IntentTerms } from "./IntentTerms";
import { OutcomeNotice } from "./OutcomeNotice";
import styles from "./WhaleAlarm.module.css";

interface Props {
  client: WhaleClient;
  preview: Confirmation;
  outcome: Outcome;
}

/** The very text that is signed, and the button that signs and sends it. */
export function ConfirmationPreview({ client, preview, outcome }: Props) {
  const t = useT();
  const hasRoom = usePanelFits();
  const { intent_id, nonce } = preview.payload;
  const earlier = SentConfirmations.store(({ commands }) => commands[intent_id]);
  const isSending = outcome.kind === "sending";
  return (
    <section className={styles.preview} aria-label={t("whale.vorschauTitel")}>
      <h3>{t("whale.vorschauTitel")}</h3>
      <p className={styles.note}>{t("whale.vorschauHinweis")}</p>
      <IntentTerms intent={preview.payload} />
      <pre className={styles.payload}>{withoutTricks(preview.text)}</pre>
      {earlier && !isSending && (
        <Notice tone="warning">{t(earlier.nonce === nonce ? "whale.unklarGleich" : "whale.unklar")}</Notice>
      )}
      <OutcomeNotice outcome={outcome} />
      <div className={styles.buttons}>
        <Button
          variant="primary"
          busy={isSending}
          disabled={!hasRoom}
          {...(!hasRoom && { title: t("trade.panelTooSmall") })}
          onKeyDown={(event) => event.repeat && event.preventDefault()}
          // The second click of a double click was meant for what stood here before.
          onClick={({ detail }) => detail < 2 && void sendConfirmation(client)}
        >
          {t(isSending ? "whale.sendet" : "whale.signierenSenden")}
        </Button>
        <Button disabled={isSending} onClick={cancelConfirmation}>
          {t("whale.abbrechen")}
        </Button>
      </div>
    </section>
  );
}

/** Signs that can't be seen, and could turn the order of what is read around, stand there as JSON may write them too. */
const withoutTricks = (json: string): string =>
  json.replace(/[\p{Cf}\p{Zl}\p{Zp}]/gu, (sign) =>
    Array.from({ length: sign.length }, (_, at) => `\\u${sign.charCodeAt(at).toString(16).padStart(4, "0")}`).join(""),
  );

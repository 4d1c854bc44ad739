import { useEffect, useRef } from "react";
import { usePanelFits } from "../../../controls/panel-fit";
import { useT } from "../../../texts";
import { Button, MONEY, Notice } from "../../../ui";
import type { Confirmation } from "../protocol/confirmation";
import type { WhaleClient } from "../protocol/whale-client";
import { visible } from "../visible-text";
import { cancelConfirmation, type Outcome, SentConfirmations, sendConfirmation } from "./confirmation-desk";
import { IntentTerms } from "./IntentTerms";
import { OutcomeNotice } from "./OutcomeNotice";
import styles from "./WhaleAlarm.module.css";

interface Props {
  client: WhaleClient;
  preview: Confirmation;
  outcome: Outcome;
}

/** Shows exactly the text that will be signed, and the button that signs and sends this text. */
export function ConfirmationPreview({ client, preview, outcome }: Props) {
  const t = useT();
  const hasRoom = usePanelFits();
  const isRepeated = SentConfirmations.store(({ commands }) => commands[preview.payload.intent_id] !== undefined);
  const isSending = outcome.kind === "sending";
  // The preview is above the list of trades and may be out of view, so scroll to the preview.
  const section = useRef<HTMLElement>(null);
  useEffect(() => {
    section.current?.focus({ preventScroll: true });
    section.current?.scrollIntoView({ block: "nearest" });
  }, []);
  return (
    <section ref={section} tabIndex={-1} className={styles.preview} aria-label={t("whale.vorschauTitel")}>
      <h3>{t("whale.vorschauTitel")}</h3>
      <p className={styles.note}>{t("whale.vorschauHinweis")}</p>
      <IntentTerms intent={preview.payload} />
      <pre className={styles.payload}>
        {linesOf(preview.text).map((line) => (
          <span key={line}>{visible(line)}</span>
        ))}
      </pre>
      {isRepeated && !isSending && <Notice tone="warning">{t("whale.unklar")}</Notice>}
      <OutcomeNotice outcome={outcome} />
      <div className={styles.buttons}>
        <Button
          variant="primary"
          busy={isSending}
          busyText={t("whale.sendet")}
          disabled={!hasRoom}
          {...(!hasRoom && { title: t("trade.panelTooSmall") })}
          onClick={() => void sendConfirmation(client)}
          {...MONEY}
        >
          {t("whale.signierenSenden")}
        </Button>
        <Button disabled={isSending} onClick={cancelConfirmation}>
          {t("whale.abbrechen")}
        </Button>
      </div>
    </section>
  );
}

/** Puts each field on its own line. Text inside a value is never split, because its quotation marks are escaped. */
const linesOf = (json: string) => json.split(/(?<=,)(?="\w+":)/);

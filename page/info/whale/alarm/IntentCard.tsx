import { useT } from "../../../texts";
import { Button, classes, Notice } from "../../../ui";
import type { WhaleIntent } from "../protocol/trade-intent";
import type { RegisteredDevice } from "../protocol/whale-client";
import { ConfirmationDesk, prepareConfirmation } from "./confirmation-desk";
import { IntentTerms } from "./IntentTerms";
import styles from "./WhaleAlarm.module.css";

interface Props {
  intent: WhaleIntent;
  device: RegisteredDevice;
  /** True if a confirmation of this trade was sent but not answered. */
  isUnclear: boolean;
  /** True while there is no connection to the service, so the trade may be outdated. */
  isOld: boolean;
  onIgnore: () => void;
}

/** Shows a proposed trade, which the user can confirm or ignore. */
export function IntentCard({ intent, device, isUnclear, isOld, onIgnore }: Props) {
  const t = useT();
  const hasPreview = ConfirmationDesk(({ preview }) => preview !== null);
  return (
    <article
      className={classes(styles.card, isOld && styles.old)}
      aria-label={`${t("whale.meldungTitel")} — ${intent.symbol}`}
    >
      <IntentTerms intent={intent} />
      {isUnclear && <Notice tone="warning">{t("whale.unklar")}</Notice>}
      <div className={styles.buttons}>
        <Button disabled={hasPreview} onClick={() => prepareConfirmation(intent, device)}>
          {t("whale.bestaetigen")}
        </Button>
        <Button variant="ghost" onClick={onIgnore}>
          {t("whale.ignorieren")}
        </Button>
      </div>
    </article>
  );
}

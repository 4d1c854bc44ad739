import { PlugZap } from "lucide-react";
import { noAccountText, useAccountsKnown } from "../../state/accounts/accounts-known";
import { useActiveBroker } from "../../state/accounts/broker-store";
import { useT } from "../../texts";
import { Badge, Button, LoadingState, Notice, Panel, PanelToolbar } from "../../ui";
import { CoachChat } from "./CoachChat";
import styles from "./CoachPanel.module.css";
import { CoachReview } from "./CoachReview";
import { useCoach } from "./use-coach";

/**
 * An AI that reviews the user's trades and answers questions about the chart. It can suggest actions, but never trades.
 */
export function CoachPanel() {
  const t = useT();
  const coach = useCoach();
  const activeBroker = useActiveBroker();
  const { busy, review, failure, startReview } = coach;
  const isOff = busy !== null || !activeBroker;
  const known = useAccountsKnown();
  const whyOff = t(noAccountText(known, "coach.noBroker"));
  const hint = activeBroker ? undefined : whyOff;
  return (
    <Panel>
      <PanelToolbar label={t("coach.title")}>
        <Badge tone="accent">{t("coach.live")}</Badge>
        <div className={styles.reviews}>
          <Button size="small" disabled={isOff} title={hint} onClick={() => startReview("analyze")}>
            {t(busy === "review" ? "coach.refreshing" : "coach.analyzeButton")}
          </Button>
          <Button size="small" disabled={isOff} title={hint ?? t("coach.deepHint")} onClick={() => startReview("deep")}>
            {t("coach.deepButton")}
          </Button>
        </div>
      </PanelToolbar>
      <CoachChat coach={coach}>
        {failure && <Notice tone="danger">{t(failure)}</Notice>}
        {!activeBroker && !review && (
          <Notice icon={<PlugZap />}>
            <b>{whyOff}</b>
            {known === "known" && <div>{t("coach.noBrokerHint")}</div>}
          </Notice>
        )}
        {busy === "review" && <LoadingState title={t("coach.analyzing")} />}
        {review && <CoachReview review={review} />}
      </CoachChat>
    </Panel>
  );
}

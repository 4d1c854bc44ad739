import { type ReactNode, useMemo } from "react";
import type { WhaleKeyStatus } from "../../../../src/page-api/types";
import { useT } from "../../../texts";
import { ErrorState, LoadingState, Notice, Panel, PanelBody } from "../../../ui";
import { WhaleAutomation } from "../automation/WhaleAutomation";
import { WhaleLiveFeed } from "../feed/WhaleLiveFeed";
import type { RegisteredDevice } from "../protocol/whale-client";
import { AlarmView } from "./AlarmView";
import { SetUpStep } from "./SetUpStep";
import { useKeyStatus, useServiceHealth } from "./use-whale-service";
import styles from "./WhaleAlarm.module.css";

/**
 * Shows the trades that the whale service proposes, the settings of its automatic trading, and the trades and positions
 * of large traders. When the user confirms a proposed trade, the confirmation is signed with a key on this computer.
 */
export function WhaleAlarmPanel() {
  const t = useT();
  const { status, failure, ask } = useKeyStatus();
  const isRunning = useServiceHealth();
  // Memoized, so that the client of the whale service isn't created again with each rendering.
  const device = useMemo(() => (status ? registeredIn(status) : null), [status]);

  if (failure !== undefined)
    return (
      <Panel>
        <ErrorState title={`${t("whale.fehler")}: ${failure}`} onRetry={ask} retryLabel={t("common.tryAgain")} />
      </Panel>
    );
  if (!status || (!device && isRunning === null))
    return (
      <Panel>
        <LoadingState title={t("app.loading")} />
      </Panel>
    );
  const alarm = (): ReactNode => {
    if (device) return <AlarmView device={device} onRegistered={ask} />;
    if (!isRunning) return <Hint title={t("whale.nochNichtInBetrieb")}>{t("whale.nochNichtInBetriebHinweis")}</Hint>;
    if (!status.verschluesselungVerfuegbar)
      return <Hint title={t("whale.nichtEingerichtet")}>{t("whale.verschluesselungFehlt")}</Hint>;
    return (
      <>
        <Hint title={t("whale.nichtEingerichtet")}>{t("whale.intro")}</Hint>
        <SetUpStep onDone={ask} />
      </>
    );
  };
  return (
    <Panel>
      <PanelBody className={styles.content}>
        {alarm()}
        <WhaleAutomation />
        <WhaleLiveFeed />
      </PanelBody>
    </Panel>
  );
}

const Hint = ({ title, children }: { title: string; children: ReactNode }) => (
  <Notice>
    <b>{title}</b>
    <p className={styles.note}>{children}</p>
  </Notice>
);

function registeredIn({ schluesselVorhanden, identitaet }: WhaleKeyStatus): RegisteredDevice | null {
  const userId = identitaet?.userId;
  return schluesselVorhanden && identitaet && userId ? { ...identitaet, userId } : null;
}

import { TriangleAlert } from "lucide-react";
import { useEffect, useMemo } from "react";
import { followAccounts, useAccountNews } from "../../state/accounts/account-news";
import { useConnections } from "../../state/accounts/broker-store";
import { useEvent } from "../../state/window-events";
import { useT } from "../../texts";
import { CommandsStore, isInTheWay, runningAt } from "../../trading/commands/running-commands";
import { mayBeClosing, OpenCommandsStore } from "../../trading/metatrader/sending/open-commands";
import { ConfirmDialog, Dialog, LoadingState, Notice } from "../../ui";
import { ProfitSums } from "../open/ProfitSums";
import styles from "./CloseAllPositionsDialog.module.css";
import {
  askToCloseAll,
  CloseAllStore,
  closeAll,
  exchangesText,
  hiddenText,
  namesByAccount,
  putAway,
  silentText,
  unclearText,
} from "./close-all-desk";
import { openNow } from "./open-now";

/** The dialog of the command that closes all MetaTrader positions at once. Shows the question, then the progress. */
export function CloseAllPositionsDialog() {
  const t = useT();
  const { step, total, isHidden } = CloseAllStore();
  useEvent("brantel:close-all-positions", () => void askToCloseAll());
  // Follow the accounts all the time, so that their positions are already known when the user chooses the command.
  useEffect(() => followAccounts(() => {}), []);
  if (step === "confirm") return <Question />;
  return (
    <Dialog
      open={step !== "idle" && !isHidden}
      onClose={putAway}
      title={t("closeAll.title")}
      closeLabel={t("common.close")}
      size="small"
    >
      <LoadingState title={step === "closing" ? t("closeAll.closing", { count: total }) : t("closeAll.loading")} />
    </Dialog>
  );
}

/** Asks the user before all positions are closed. The figures stay current while the question is open. */
function Question() {
  const t = useT();
  const positions = useAccountNews((news) => news.positions);
  const now = useAccountNews((news) => news.now);
  const connections = useConnections();
  const { tradeable, blockedRemote, silent } = useMemo(
    () => openNow({ positions, now }, connections),
    [positions, now, connections],
  );
  const running = CommandsStore();
  const open = OpenCommandsStore();
  const unclear = tradeable.filter(
    ({ connectionId: account, ticket }) =>
      !isInTheWay(runningAt(running, { account, ticket }), "close") && mayBeClosing(open, account, ticket),
  );
  const hidden = hiddenText(tradeable);
  const exchanges = exchangesText();
  return (
    <ConfirmDialog
      open
      danger
      title={
        <span className={styles.title}>
          <TriangleAlert />
          {t("closeAll.title")}
        </span>
      }
      confirmLabel={t("closeAll.confirmButton")}
      cancelLabel={t("common.cancel")}
      confirmDisabled={tradeable.length === 0}
      onConfirm={() => void closeAll(tradeable)}
      onCancel={putAway}
    >
      <div className={styles.body}>
        <p>{t("closeAll.confirmBody", { count: tradeable.length })}</p>
        <dl className={styles.figures}>
          <dt>{t("closeAll.count")}</dt>
          <dd>{tradeable.length}</dd>
          <dd className={styles.names}>{namesByAccount(tradeable).join("\n")}</dd>
          <dt>{t("closeAll.openPnl")}</dt>
          <dd>
            <ProfitSums rows={tradeable} missing={[]} />
          </dd>
        </dl>
        {hidden && <Notice tone="warning">{hidden}</Notice>}
        {unclear.length > 0 && <Notice tone="warning">{unclearText(unclear)}</Notice>}
        {blockedRemote.length > 0 && (
          <Notice tone="warning">{t("closeAll.remoteNote", { count: blockedRemote.length })}</Notice>
        )}
        {silent.length > 0 && <Notice tone="warning">{silentText(silent)}</Notice>}
        {exchanges && <Notice>{exchanges}</Notice>}
      </div>
    </ConfirmDialog>
  );
}

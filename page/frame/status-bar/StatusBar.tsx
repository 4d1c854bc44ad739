import { Download, LayoutGrid } from "lucide-react";
import { isKeptOut } from "../../../src/page-api/kept-out";
import type { TerminalApi } from "../../../src/page-api/terminal";
import type { BridgeKeyStatus, ServerBridgeConnection, TerminalUpdateStatus } from "../../../src/page-api/types";
import { useFit } from "../../controls/use-fit";
import { useAccountName } from "../../state/accounts/account-name";
import { AuthStore } from "../../state/server/auth-store";
import { useServerStatus } from "../../state/server/use-server-status";
import { useAppVersion, useHostValue } from "../../state/use-host-value";
import { WorkspaceStore } from "../../state/workspace/workspace-store";
import { useT } from "../../texts";
import { Button, classes, Dot } from "../../ui";
import { SignInComputer } from "../SignInComputer";
import { useUpdateStatus } from "../update-banner/use-update-status";
import { AccountFigures } from "./AccountFigures";
import { BrokerSwitcher } from "./BrokerSwitcher";
import { PriceFreshnessSummary } from "./PriceFreshnessSummary";
import styles from "./StatusBar.module.css";
import { isSignedIn, statusTone } from "./status-bar-rules";

const MAX_CONNECTIONS = 6;

/**
 * The parts of the status bar that are hidden or shortened in a narrow window, the least important first. Most of them
 * are also in a tooltip.
 */
const FIT_STEPS = [
  "connections",
  "layout",
  "workspace",
  "margin",
  "version",
  "freeMargin",
  "balance",
  "message",
  "broker",
];

const key = {
  ask: (terminal: TerminalApi) => terminal.bridge?.keyStatus?.(),
  push: (terminal: TerminalApi) => terminal.bridge?.onKeyStatus,
};

export function StatusBar() {
  const t = useT();
  const latest = useServerStatus();
  const keyStatus = useHostValue(key.ask, key.push);
  const reason = keyStatus?.reason;
  const { status: updateStatus } = useUpdateStatus();
  const version = useAppVersion();
  const authenticated = AuthStore((store) => store.authenticated);
  // After a sign-out, some seconds pass until the main process checks the server again. Until then, hide the status,
  // because it belongs to the last user.
  const status = latest && (authenticated || !isSignedIn(latest.state)) ? latest : null;
  const state = status?.state ?? "unknown";
  return (
    <footer ref={useFit(FIT_STEPS)} className={styles.bar}>
      {authenticated && state === "logged_out" ? (
        <SignInAgain />
      ) : authenticated && isKeptOut(reason) ? (
        <span className={classes(styles.state, styles.urgent)} data-tooltip={t(`status.key.${reason}`)}>
          <Dot tone="warning" />
          {t("status.computer.keptOut")}
          <SignInComputer reason={reason} />
        </span>
      ) : (
        <span className={styles.state}>
          <Dot tone={statusTone(state)} />
          {t(status?.isTurnedAway ? "status.proxy" : `status.${state}`)}
          {status?.isTurnedAway && (
            <Button size="small" onClick={() => void window.terminal?.status.refresh()}>
              {t("auth.loginButton")}
            </Button>
          )}
        </span>
      )}
      {state !== "connected" && !isKeptOut(reason) && <KeyProblem status={keyStatus} />}
      <ServerConnections connections={status?.connections} />
      <PriceFreshnessSummary />
      {/* Check the sign-in, because the bridge can send account data even while no user is signed in. */}
      {authenticated && <AccountFigures />}
      <span className={styles.space} />
      <BrokerSwitcher />
      <WorkspaceName />
      <UpdateState status={updateStatus} />
      <span className={styles.version}>v{version || "—"}</span>
    </footer>
  );
}

/**
 * Shown after the session has expired. The terminal stays open, but nothing that needs the server works until the user
 * signs in again.
 */
function SignInAgain() {
  const t = useT();
  const { login } = AuthStore.getState();
  const isBusy = AuthStore((store) => store.loading);
  return (
    <button
      type="button"
      className={classes(styles.signIn, styles.press)}
      disabled={isBusy}
      data-tooltip={t("auth.sessionEnded")}
      onClick={() => void login()}
    >
      <Dot tone="warning" />
      {t("news.relogin")}
    </button>
  );
}

function KeyProblem({ status }: { status: BridgeKeyStatus | null }) {
  const t = useT();
  if (!status || status.ok || !status.reason) return null;
  const text = t(`status.key.${status.reason}`);
  return (
    <span className={classes(styles.message, status.handlungNoetig && styles.urgent)} data-tooltip={text}>
      {` · ${text}`}
    </span>
  );
}

function ServerConnections({ connections }: { connections: ServerBridgeConnection[] | undefined }) {
  const nameOf = useAccountName();
  if (!connections?.length) return null;
  const others = connections.slice(MAX_CONNECTIONS);
  return (
    <span className={styles.connections}>
      {connections.slice(0, MAX_CONNECTIONS).map((connection) => {
        const name = nameOf(connection);
        return (
          <span key={connection.id} className={styles.connection} data-tooltip={name}>
            <Dot tone={connection.status === "connected" ? "success" : "danger"} />
            <span className={styles.connectionName}>{name}</span>
          </span>
        );
      })}
      {others.length > 0 && <span data-tooltip={others.map(nameOf).join(", ")}>+{others.length}</span>}
    </span>
  );
}

function WorkspaceName() {
  const name = WorkspaceStore((state) => state.currentName);
  const layout = WorkspaceStore((state) => state.currentConfig.layoutName);
  return (
    <span className={styles.workspace} data-tooltip={`${name} (${layout})`}>
      <LayoutGrid />
      <span className={styles.workspaceName}>{name}</span> <span className={styles.layout}>({layout})</span>
    </span>
  );
}

function UpdateState({ status }: { status: TerminalUpdateStatus | null }) {
  if (status?.state === "available") return <span className={styles.update}>Update {status.version}</span>;
  if (status?.state === "ready") return <span className={styles.update}>Update bereit</span>;
  if (status?.state !== "downloading") return null;
  return (
    <span className={styles.update}>
      <Download />
      <span className={styles.steady} data-widest="100%">{`${Math.round(status.percent ?? 0)}%`}</span>
    </span>
  );
}

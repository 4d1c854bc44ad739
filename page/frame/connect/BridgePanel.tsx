import { useEffect, useRef, useState } from "react";
import { isKeptOut } from "../../../src/page-api/kept-out";
import type { BridgeConnection, BridgeKeyStatus, BridgeUpdateStatus } from "../../../src/page-api/types";
import { forgetAccount } from "../../state/trade-route/forget-account";
import { type Lookup, useT } from "../../texts";
import { Dot, Marked, Notice, Section, Spinner, type Tone } from "../../ui";
import { SignInComputer } from "../SignInComputer";
import { BridgeConnectionRow } from "./BridgeConnectionRow";
import { type DerivedBridgeState, isOff, isRunning, terminalKey } from "./bridge-rules";
import styles from "./connect.module.css";
import { Mt4EaHelp } from "./Mt4EaHelp";
import { TerminalScan } from "./TerminalScan";
import { resultOf, useBridge } from "./use-bridge";
import { useBridgeStart } from "./use-bridge-start";
import { useTasks } from "./use-tasks";

const HEAD: Record<DerivedBridgeState, readonly [text: string, tone: Tone]> = {
  running_online: ["bridgeRunningOnline", "success"],
  running_offline: ["bridgeRunningOffline", "warning"],
  starting: ["bridgeStarting", "warning"],
  error: ["bridgeError", "danger"],
  stopped: ["bridgeStopped", "neutral"],
  unknown: ["bridgeUnknown", "neutral"],
};

/** Shows the state of the local bridge, and links the MetaTrader terminals on this computer. */
export function BridgePanel({ onStatusChange }: { onStatusChange?: (state: DerivedBridgeState) => void }) {
  const t = useT();
  const { state, snapshot, key, update, refresh } = useBridge();
  const start = useBridgeStart(state);
  const report = useRef(onStatusChange);
  report.current = onStatusChange;
  useEffect(() => report.current?.(state), [state]);

  const tasks = useTasks();
  const { busy, error, run } = tasks;
  const connections = snapshot?.connections ?? [];
  const bridge = window.terminal?.bridge;
  const [linked, setLinked] = useState<ReadonlySet<string>>(new Set());

  /**
   * Forgets which terminals were linked in this view. Call after disconnecting or removing an account, so that its
   * terminal can be linked again.
   */
  const forgetLinked = () => setLinked(new Set());

  const disconnect = (id: string) =>
    run(`disconnect ${id}`, async () => {
      await resultOf(bridge?.disconnect({ connection_id: id }), "disconnect");
      forgetLinked();
    });
  const remove = (id: string) =>
    run(`remove ${id}`, async () => {
      await resultOf(bridge?.remove({ connection_id: id }), "remove");
      refresh();
      forgetAccount(id);
      forgetLinked();
    });

  const [head, tone] = HEAD[state];
  // The request to link a MetaTrader terminal can time out although the terminal is only slow to start. So hide the
  // error message as soon as the terminal is linked.
  const isLinkedByNow = connections.some(
    (connection) =>
      !isOff(connection) && error?.of === terminalKey(connection.platform, { exe_path: connection.terminal_path }),
  );
  const keptOut = state === "running_offline" && isKeptOut(key?.reason) ? key.reason : null;
  return (
    <div className={styles.view}>
      <div className={styles.head}>
        <Dot tone={tone} />
        <div>
          <strong>{t(keptOut ? "status.computer.keptOut" : `connectDialog.${head}`)}</strong>
          <p className={styles.note}>{t("connectDialog.bridgeStatusHeading")}</p>
        </div>
      </div>
      <UpdateLine update={update} />
      {keptOut && (
        <Notice tone="warning">
          {t(`status.key.${keptOut}`)} <SignInComputer reason={keptOut} />
        </Notice>
      )}
      {state !== "running_online" && !isKeptOut(key?.reason) && <KeyLine status={key} />}
      {state === "error" && <Notice tone="danger">{t("connectDialog.bridgeAutoRestartNote")}</Notice>}
      {error && !isLinkedByNow && (
        <div ref={reveal}>
          <Notice tone="danger">{t("connectDialog.bridgeConnectError", { msg: error.text })}</Notice>
        </div>
      )}

      <Section title={t("connectDialog.bridgeConnectedAccounts")}>
        {isRunning(state) && snapshot?.connections?.length === 0 && (
          <p className={styles.note}>{t("connectDialog.bridgeNoConnections")}</p>
        )}
        <ConnectionRows connections={connections} busy={busy} onDisconnect={disconnect} onRemove={remove} />
        <Mt4EaHelp connections={connections} />
      </Section>

      <TerminalScan
        state={state}
        connections={connections}
        linked={linked}
        tasks={tasks}
        onStart={start}
        onLinked={(key) => setLinked((known) => new Set(known).add(key))}
      />
      <p className={styles.note}>
        <Marked text={`ℹ ${t("connectDialog.bridgeManageHint")}`} />
      </p>
    </div>
  );
}

/** Scrolls to the error message, because the button that caused the error may be far below. */
const reveal = (message: HTMLElement | null) => message?.scrollIntoView({ block: "nearest" });

interface RowsProps {
  connections: readonly BridgeConnection[];
  busy: ReadonlySet<string>;
  onDisconnect(id: string): void;
  onRemove(id: string): void;
}

function ConnectionRows({ connections, busy, onDisconnect, onRemove }: RowsProps) {
  const [renamed, setRenamed] = useState<string | null>(null);
  return (
    <ul className={styles.rows}>
      {connections.map((connection) => (
        <BridgeConnectionRow
          key={connection.id}
          connection={connection}
          renaming={renamed === connection.id}
          onRename={(on) => setRenamed(on ? connection.id : null)}
          disconnecting={busy.has(`disconnect ${connection.id}`)}
          removing={busy.has(`remove ${connection.id}`)}
          onDisconnect={() => onDisconnect(connection.id)}
          onRemove={() => onRemove(connection.id)}
        />
      ))}
    </ul>
  );
}

function UpdateLine({ update }: { update: BridgeUpdateStatus | null }) {
  const t = useT();
  const text = update && updateText(update, t);
  const isDone = update?.phase === "staged" || update?.phase === "updated";
  return text ? (
    <p className={styles.head}>
      {isDone ? <Dot tone="success" /> : <Spinner />} {text}
    </p>
  ) : null;
}

function updateText({ phase, percent, version }: BridgeUpdateStatus, t: Lookup): string | null {
  const progress = t("connectDialog.bridgeUpdateProgress");
  if (phase === "downloading") return typeof percent === "number" ? `${progress} ${percent}%` : progress;
  if (phase === "verifying" || phase === "installing") return progress;
  if (phase === "staged") return t("connectDialog.bridgeUpdateStaged");
  return phase === "updated" ? t("connectDialog.bridgeUpdated", { version: version ?? "" }) : null;
}

function KeyLine({ status }: { status: BridgeKeyStatus | null }) {
  const t = useT();
  if (!status || status.ok || !status.reason) return null;
  return <Notice tone={status.handlungNoetig ? "warning" : "neutral"}>{t(`status.key.${status.reason}`)}</Notice>;
}

import { useEffect, useRef, useState } from "react";
import type { BridgeConnection, BridgeKeyStatus, BridgeUpdateStatus } from "../../../src/page-api/types";
import { type Lookup, useT } from "../../texts";
import { Button, Dot, Marked, Notice, Section, Spinner, type Tone } from "../../ui";
import { BridgeConnectionRow } from "./BridgeConnectionRow";
import {
  type DerivedBridgeState,
  errorMessageOf,
  isLinked,
  isRunning,
  type ScannedTerminal,
  type ScanResult,
  scanResultFrom,
  type TerminalPlatform,
  terminalKey,
} from "./bridge-rules";
import styles from "./connect.module.css";
import { Mt4EaHelp } from "./Mt4EaHelp";
import { ScannedTerminalRow } from "./ScannedTerminalRow";
import { resultOf, useBridge, useBridgeStart } from "./use-bridge";

const HEAD: Record<DerivedBridgeState, readonly [text: string, tone: Tone]> = {
  running_online: ["bridgeRunningOnline", "success"],
  running_offline: ["bridgeRunningOffline", "warning"],
  starting: ["bridgeStarting", "warning"],
  error: ["bridgeError", "danger"],
  stopped: ["bridgeStopped", "neutral"],
  unknown: ["bridgeUnknown", "neutral"],
};

const PLATFORMS: readonly (readonly [TerminalPlatform, string])[] = [
  ["mt5", "MetaTrader 5"],
  ["mt4", "MetaTrader 4"],
];

/** Links the MetaTrader terminals of this computer. */
export function BridgePanel({ onStatusChange }: { onStatusChange?: (state: DerivedBridgeState) => void }) {
  const t = useT();
  const { state, snapshot, key, update, dropConnection } = useBridge();
  const start = useBridgeStart(state);
  const report = useRef(onStatusChange);
  report.current = onStatusChange;
  useEffect(() => report.current?.(state), [state]);

  const [error, setError] = useState<string | null>(null);
  const { busy, run } = useBusy(setError);
  const [scan, setScan] = useState<ScanResult | null>(null);
  const [linked, setLinked] = useState<ReadonlySet<string>>(new Set());
  const connections = snapshot?.connections ?? [];
  const running = isRunning(state);
  const bridge = window.terminal?.bridge;

  const scanTerminals = () =>
    run("scan", async () => {
      try {
        setScan(scanResultFrom(await resultOf(bridge?.scan(), "scan")));
      } catch (failure) {
        setScan(null);
        throw failure;
      }
    });
  const connect = (platform: TerminalPlatform, terminal: ScannedTerminal, label: string) => {
    const id = terminalKey(platform, terminal);
    return run(id, async () => {
      await resultOf(bridge?.connect({ platform, terminal_path: terminal.exe_path, label }), "connect");
      setLinked((known) => new Set(known).add(id));
    });
  };
  const disconnect = (id: string) =>
    run(`disconnect ${id}`, () => resultOf(bridge?.disconnect({ connection_id: id }), "disconnect"));
  const remove = (id: string) =>
    run(`remove ${id}`, async () => {
      await resultOf(bridge?.remove({ connection_id: id }), "remove");
      dropConnection(id);
    });

  const [head, tone] = HEAD[state];
  const scanning = busy.has("scan");
  return (
    <div className={styles.view}>
      <div className={styles.head}>
        <Dot tone={tone} />
        <div>
          <strong>{t(`connectDialog.${head}`)}</strong>
          <p className={styles.note}>{t("connectDialog.bridgeStatusHeading")}</p>
        </div>
      </div>
      <UpdateLine update={update} />
      {state !== "running_online" && <KeyLine status={key} />}
      {state === "error" && <Notice tone="danger">{t("connectDialog.bridgeAutoRestartNote")}</Notice>}
      {error && (
        <div ref={reveal}>
          <Notice tone="danger">{t("connectDialog.bridgeConnectError", { msg: error })}</Notice>
        </div>
      )}

      <Section title={t("connectDialog.bridgeConnectedAccounts")}>
        {connections.length === 0 && <p className={styles.note}>{t("connectDialog.bridgeNoConnections")}</p>}
        <ConnectionRows connections={connections} busy={busy} onDisconnect={disconnect} onRemove={remove} />
        <Mt4EaHelp connections={connections} />
      </Section>

      <Section
        title={t("connectDialog.bridgeScanFound")}
        actions={
          <Button
            size="small"
            disabled={scanning}
            onClick={() => void (running ? scanTerminals() : run("start", start))}
          >
            {t(scanning ? "connectDialog.bridgeScanning" : "connectDialog.bridgeRescan")}
          </Button>
        }
      >
        {!running && <Notice tone="warning">{t("connectDialog.bridgeNotRunningHint")}</Notice>}
        {running && <ScanHint scan={scan} />}
        {running &&
          PLATFORMS.map(([platform, name]) =>
            scan?.[platform].length ? (
              <div key={platform}>
                <h4 className={styles.caption}>{name}</h4>
                <ul className={styles.rows}>
                  {scan[platform].map((terminal) => (
                    <ScannedTerminalRow
                      key={terminal.exe_path}
                      terminal={terminal}
                      linked={linked.has(terminalKey(platform, terminal)) || isLinked(platform, terminal, connections)}
                      connecting={busy.has(terminalKey(platform, terminal))}
                      onConnect={(label) => void connect(platform, terminal, label)}
                    />
                  ))}
                </ul>
              </div>
            ) : null,
          )}
      </Section>
      <p className={styles.note}>
        <Marked text={`ℹ ${t("connectDialog.bridgeManageHint")}`} />
      </p>
    </div>
  );
}

/** The button that failed may stand far below. */
const reveal = (message: HTMLElement | null) => message?.scrollIntoView({ block: "nearest" });

/** What runs just now, by name: each thing once at a time. A failure's words stay until the next thing begins. */
function useBusy(setError: (error: string | null) => void) {
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const running = useRef(new Set<string>());
  const change = () => setBusy(new Set(running.current));
  const run = async (name: string, work: () => Promise<unknown>) => {
    if (running.current.has(name)) return;
    running.current.add(name);
    change();
    setError(null);
    try {
      await work();
    } catch (failure) {
      setError(errorMessageOf(failure));
    }
    running.current.delete(name);
    change();
  };
  return { busy, run };
}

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

function ScanHint({ scan }: { scan: ScanResult | null }) {
  const t = useT();
  if (!scan) return <p className={styles.note}>{t("connectDialog.bridgeScanIntro")}</p>;
  if (scan.mt5.length + scan.mt4.length > 0) return null;
  return <p className={styles.note}>{t("connectDialog.bridgeScanEmpty")}</p>;
}

function UpdateLine({ update }: { update: BridgeUpdateStatus | null }) {
  const t = useT();
  const text = update && updateText(update, t);
  return text ? (
    <p className={styles.head}>
      <Spinner /> {text}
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

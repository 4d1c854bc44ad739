/*
 * Searches for MetaTrader terminals through the bridge and lists the hits by platform, each with a
 * button that links it. The button in the header starts the bridge program if it isn't running,
 * and otherwise searches. The hits are kept here, while the running tasks and the keys of linked
 * terminals belong to the parent, which learns of a new link through `onLinked`. Failed calls
 * become exceptions in `resultOf`, and `run` records them.
 */
import { useState } from "react";
import type { BridgeConnection } from "../../../src/page-api/types";
import { useT } from "../../texts";
import { Button, Notice, Section } from "../../ui";
import {
  type DerivedBridgeState,
  isLinked,
  isRunning,
  type ScannedTerminal,
  type ScanResult,
  scanResultFrom,
  type TerminalPlatform,
  terminalKey,
} from "./bridge-rules";
import styles from "./connect.module.css";
import { ScannedTerminalRow } from "./ScannedTerminalRow";
import { resultOf } from "./use-bridge";
import type { Tasks } from "./use-tasks";

/**
 * The order here is the order of the groups on the screen. The ids are also the field names of
 * `ScanResult`, so they can index `scan` directly.
 */
const PLATFORMS: readonly (readonly [TerminalPlatform, string])[] = [
  ["mt5", "MetaTrader 5"],
  ["mt4", "MetaTrader 4"],
];

interface Props {
  /** The state of the bridge program, which searches this computer for MetaTrader terminals. */
  state: DerivedBridgeState;
  connections: readonly BridgeConnection[];
  /**
   * The keys of the MetaTrader terminals that were linked in this view. They are shown as linked immediately, because
   * the bridge program may report them late or with another path.
   */
  linked: ReadonlySet<string>;
  /**
   * `busy` contains "scan" during a search, "start" while the bridge program is started, and a
   * terminal's key while it is linked. As each terminal has its own task, several can be linked at
   * the same time.
   */
  tasks: Tasks;
  onStart(): Promise<void>;
  onLinked(key: string): void;
}

/** Finds the MetaTrader terminals on this computer and links them. */
export function TerminalScan({ state, connections, linked, tasks: { busy, run }, onStart, onLinked }: Props) {
  const t = useT();
  const [scan, setScan] = useState<ScanResult | null>(null);
  const scanning = busy.has("scan");
  const isThere = isRunning(state);
  const bridge = window.terminal?.bridge;

  const scanTerminals = () =>
    run("scan", async () => {
      try {
        // Without a bridge, `resultOf` gets undefined and throws "scan failed", so the click ends
        // in a recorded error.
        setScan(scanResultFrom(await resultOf(bridge?.scan(), "scan")));
      } catch (failure) {
        // Drops the hits of the previous search, which would otherwise look like the result of
        // this one. The error is thrown again because `run` records only what reaches it.
        setScan(null);
        throw failure;
      }
    });
  const connect = (platform: TerminalPlatform, terminal: ScannedTerminal, label: string) => {
    // Names both the task and the linked terminal, for example "mt5::C:/a.exe". The platform and
    // path must therefore be combined in the same way in `row`, or the row would never show as
    // connecting.
    const id = terminalKey(platform, terminal);
    return run(id, async () => {
      await resultOf(bridge?.connect({ platform, terminal_path: terminal.exe_path, label }), "connect");
      // Reached only after the bridge has answered with `ok`, because `resultOf` throws otherwise.
      onLinked(id);
    });
  };

  // While the bridge program isn't running, the hits are hidden but stay in `scan`, so they
  // reappear once it runs again. A platform without hits gets no heading.
  const found = PLATFORMS.filter(([platform]) => isThere && scan?.[platform].length);
  const row = (platform: TerminalPlatform, terminal: ScannedTerminal) => {
    const id = terminalKey(platform, terminal);
    return (
      <ScannedTerminalRow
        key={terminal.exe_path}
        terminal={terminal}
        linked={linked.has(id) || isLinked(platform, terminal, connections)}
        connecting={busy.has(id)}
        onConnect={(label) => void connect(platform, terminal, label)}
      />
    );
  };
  return (
    <Section
      title={t("connectDialog.bridgeScanFound")}
      actions={
        <Button
          size="small"
          disabled={scanning}
          onClick={() => void (isThere ? scanTerminals() : run("start", onStart))}
        >
          {t(scanning ? "connectDialog.bridgeScanning" : "connectDialog.bridgeRescan")}
        </Button>
      }
    >
      {isThere && <ScanHint scan={scan} />}
      {state === "starting" && <Notice tone="warning">{t("connectDialog.bridgeNotRunningHint")}</Notice>}
      {found.map(([platform, name]) => (
        <div key={platform}>
          <h4 className={styles.caption}>{name}</h4>
          <ul className={styles.rows}>{scan?.[platform].map((terminal) => row(platform, terminal))}</ul>
        </div>
      ))}
    </Section>
  );
}

function ScanHint({ scan }: { scan: ScanResult | null }) {
  const t = useT();
  // Null means that there was no search yet or that the last one failed. A search without hits
  // gives two empty lists instead and leads to the last line.
  if (!scan) return <p className={styles.note}>{t("connectDialog.bridgeScanIntro")}</p>;
  if (scan.mt5.length + scan.mt4.length > 0) return null;
  return <p className={styles.note}>{t("connectDialog.bridgeScanEmpty")}</p>;
}

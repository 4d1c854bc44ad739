import { app, safeStorage } from "electron";
import { steadyNow } from "../../page-api/steady-clock";
import type {
  ApiFetchRequest,
  ApiFetchResult,
  AuthStatus,
  BridgeLifecycleState,
  BridgeStatusSnapshot,
  LifecycleResult,
} from "../../page-api/types";
import type { BridgeLog } from "../log/bridge-log";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import type { SecureStorage } from "../secure-storage";
import { createBridgeKeyFile } from "./bridge-key-file";
import { issueBridgeKey } from "./bridge-key-issue";
import { createKeyPush, type PushOptions, type PushTarget } from "./bridge-key-push";
import { createKeyRetry } from "./bridge-key-retry";
import { begleiteKeyPush, type KeyStatusReporter } from "./bridge-key-status";
import { createBridgeServerWahl } from "./bridge-server-wahl";

const SERVER_GETRENNT_NEUWAHL_MS = 90_000;
const SERVER_NEUWAHL_MIN_ABSTAND_MS = 300_000;

export interface KeyManager extends PushTarget {
  getLastStatus(): BridgeStatusSnapshot | null;
}

export interface BridgeKeysOptions {
  /** Null before the ready step. */
  getManager: () => KeyManager | null;
  internalApiFetch: (request: ApiFetchRequest) => Promise<ApiFetchResult>;
  status: KeyStatusReporter;
  encryption?: SecureStorage;
  dataFolder?: () => string;
  serverWahl?: ReturnType<typeof createBridgeServerWahl>;
  log?: Pick<BridgeLog, "log" | "warn">;
}

export interface BridgeKeys {
  /** Give it every answer of `checkAuthStatus`: a key serves only the user it was issued to. */
  noteAuthStatus(status: AuthStatus): void;
  /** For every lifecycle state of the manager, before the tray: all but `running` end the retry and the loss clock. */
  noteState(state: BridgeLifecycleState): void;
  /** For the state `running`, as the last step of its handler: a new child holds no key. */
  repushAfterStart(): void;
  /** For every status snapshot, as the last step of its handler. */
  noteStatus(snapshot: BridgeStatusSnapshot): void;

  // The rest is for the lifecycle.

  pushBridgeKey(options?: PushOptions): Promise<LifecycleResult>;
  /** After a start that left the bridge without a key. Also kept in mind for a bridge that comes up only later. */
  scheduleKeyRetry(reason: string): void;
  cancelKeyRetry(): void;
  /** The bridge has ended: nobody waits any longer for the server to issue a key. */
  giveUp(): void;
  /** Completes when no push is in flight. */
  settled(): Promise<void>;
  /** Completes once the key is gone from the disk as well. */
  forgetKey(): Promise<void>;
  /** The terminal shuts down: until `resume` nothing here starts a push by itself. */
  shutDown(): void;
  resume(): void;
}

/**
 * Decides when the bridge is handed its key. Each push makes the bridge reload its accounts for a moment, so it happens
 * only after a start, after a failed push, and after a long loss of the bridge server.
 */
export function createBridgeKeys(options: BridgeKeysOptions): BridgeKeys {
  const { getManager, internalApiFetch, status, log = logger, serverWahl = createBridgeServerWahl() } = options;
  const { encryption = safeStorage, dataFolder = () => app.getPath("userData") } = options;
  const file = createBridgeKeyFile(encryption, dataFolder, log);
  const keys = createKeyPush({ getManager, file, issueKey: () => issueBridgeKey(internalApiFetch), serverWahl, log });

  let closed = false;
  /** Why the last start left the bridge without a key; null when it has one. */
  let owedSince: string | null = null;
  let isRunning = false;
  let serverGetrenntSeit: number | null = null;
  let letzterNeuwahlPush = Number.NEGATIVE_INFINITY;

  const keyRetry = createKeyRetry({
    isBridgeRunning: () => !closed && Boolean(getManager()?.isRunning()),
    isServerConnected: () => getManager()?.getLastStatus()?.server?.state === "connected",
    pushBridgeKey: () => begleiteKeyPush(pushBridgeKey(), status.meldeKeyStatus, "retry"),
    log: (text) => log.log("lifecycle", text),
  });

  async function pushBridgeKey(options?: PushOptions): Promise<LifecycleResult> {
    const result = await keys.pushBridgeKey(options);
    if (result.ok) owedSince = null;
    return result;
  }

  const repush = (options: PushOptions) => begleiteKeyPush(pushBridgeKey(options), status.meldeKeyStatus, "repush");

  async function repushAfterStart(): Promise<void> {
    if (closed || !(keys.hasKey() || owedSince)) return;
    try {
      // A bridge that crashed before it got its key comes up again by itself, and nobody else would hand it one.
      const result = await repush({ reuseOnly: !owedSince });
      if (result.ok) {
        console.log("[bridge] bridge-key re-pushed after restart (cached, no server-fetch)");
        return;
      }
      console.warn("[bridge] auto re-push of bridge-key after state=running failed:", result.reason);
      if (owedSince) keyRetry.schedule(result.reason ?? owedSince);
    } catch (error) {
      console.warn("[bridge] auto re-push threw:", messageOf(error));
    }
  }

  async function chooseServerAgain(lostSince: number): Promise<void> {
    const seconds = Math.round((steadyNow() - lostSince) / 1000);
    const warn = (text: string) => log.warn("lifecycle", text);
    serverWahl.vergissBridgeServerWahl();
    warn(`bridge-server seit ${seconds} s getrennt — Host-Wahl neu, Key erneut pushen`);
    try {
      const result = await repush({ reuseOnly: true, again: true });
      if (!result.ok) warn(`bridge-server-neuwahl: Push fehlgeschlagen (${result.reason})`);
    } catch (error) {
      warn(`bridge-server-neuwahl: Push warf ${messageOf(error)}`);
    }
  }

  return {
    pushBridgeKey,
    settled: keys.settled,
    cancelKeyRetry: keyRetry.cancel,
    giveUp: keys.giveUp,
    repushAfterStart: () => void repushAfterStart(),
    noteAuthStatus({ authenticated, userId }) {
      if (authenticated) keys.noteUser(userId ?? null);
    },
    scheduleKeyRetry(reason) {
      owedSince = reason;
      keyRetry.schedule(reason);
    },
    noteState(state) {
      isRunning = state === "running";
      if (isRunning) return;
      keys.noteEnd();
      keyRetry.cancel();
      serverGetrenntSeit = null;
    },
    noteStatus(snapshot) {
      if (snapshot.server?.state === "connected") {
        keyRetry.cancel();
        serverGetrenntSeit = null;
        return;
      }
      if (!isRunning || closed || !keys.hasKey()) return;
      const now = steadyNow();
      serverGetrenntSeit ??= now;
      if (now - serverGetrenntSeit < SERVER_GETRENNT_NEUWAHL_MS) return;
      if (now - letzterNeuwahlPush < SERVER_NEUWAHL_MIN_ABSTAND_MS) return;
      letzterNeuwahlPush = now;
      void chooseServerAgain(serverGetrenntSeit);
    },
    forgetKey() {
      owedSince = null;
      return keys.forgetKey();
    },
    shutDown() {
      closed = true;
      keyRetry.cancel();
    },
    resume() {
      closed = false;
    },
  };
}

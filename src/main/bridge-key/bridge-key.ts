import { app, safeStorage } from "electron";
import { mayRenewKey } from "../../page-api/kept-out";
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
import { createBridgeServerWahl, isBridgeServerUp } from "./bridge-server-wahl";
import { createServerLoss } from "./server-loss";

/** How the status tells of a key that doesn't open the server. */
const REFUSED = { new: "key_never_accepted", renewed: "key_blocked", accepted: "key_refused" } as const;

export interface BridgeKeysOptions {
  /** Null before the ready step. */
  getManager: () => PushTarget | null;
  internalApiFetch: (request: ApiFetchRequest) => Promise<ApiFetchResult>;
  status: KeyStatusReporter;
  encryption?: SecureStorage;
  dataFolder?: () => string;
  serverWahl?: ReturnType<typeof createBridgeServerWahl>;
  isServerUp?: () => Promise<boolean>;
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
  /**
   * Has another key issued where one may help. Only the user may ask for it: each key costs another computer of his its own,
   * and two of them would go on taking it from each other.
   */
  renewKey(): Promise<LifecycleResult>;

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
  const keys = createKeyPush({
    getManager,
    file,
    issueKey: () => issueBridgeKey(internalApiFetch),
    serverWahl,
    onKeyGone: endLoss,
    log,
  });
  const serverLoss = createServerLoss({
    chooseServerAgain,
    isServerUp: options.isServerUp ?? isBridgeServerUp,
    onRefused() {
      log.warn("lifecycle", "bridge-server erreichbar, aber nicht für die Bridge");
      status.setKeptOut(REFUSED[keys.standing() ?? "new"]);
    },
  });

  let closed = false;
  /** Why the last start left the bridge without a key; null when it has one. */
  let owedSince: string | null = null;
  let isRunning = false;
  let isServerConnected = false;

  const keyRetry = createKeyRetry({
    isBridgeRunning: () => !closed && Boolean(getManager()?.isRunning()),
    isServerConnected: () => isServerConnected,
    pushBridgeKey: () => begleiteKeyPush(pushBridgeKey(), status.meldeKeyStatus, "retry"),
    log: (text) => log.log("lifecycle", text),
  });

  async function pushBridgeKey(options?: PushOptions): Promise<LifecycleResult> {
    const result = await keys.pushBridgeKey(options);
    if (result.ok) owedSince = null;
    if (result.reason === "key_unanswered") status.setKeptOut(result.reason);
    watchServer();
    return result;
  }

  function watchServer(): void {
    if (isRunning && !closed && !isServerConnected && keys.hasKey()) serverLoss.begin();
    else serverLoss.end();
  }

  function endLoss(): void {
    serverLoss.end();
    status.setKeptOut(null);
  }

  const mayRenew = () => mayRenewKey(status.getKeyStatus()?.reason);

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

  async function chooseServerAgain(lostSince: number): Promise<boolean> {
    const seconds = Math.round((steadyNow() - lostSince) / 1000);
    const warn = (text: string) => log.warn("lifecycle", text);
    serverWahl.vergissBridgeServerWahl();
    warn(`bridge-server seit ${seconds} s getrennt — Host-Wahl neu, Key erneut pushen`);
    try {
      const result = await repush({ reuseOnly: true, again: true });
      if (!result.ok) warn(`bridge-server-neuwahl: Push fehlgeschlagen (${result.reason})`);
      return result.ok;
    } catch (error) {
      warn(`bridge-server-neuwahl: Push warf ${messageOf(error)}`);
      return false;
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
      isServerConnected = false;
      serverLoss.end();
    },
    noteStatus(snapshot) {
      isServerConnected = snapshot.server?.state === "connected";
      if (isServerConnected) {
        keyRetry.cancel();
        keys.noteAccepted();
        endLoss();
      } else watchServer();
    },
    async renewKey() {
      await keys.settled();
      // It may have been let in meanwhile, or a second press came after the first one's key.
      if (!mayRenew()) return { ok: true };
      // The refused key stays until there is another: without any, the bridge wouldn't trade here either.
      const result = await repush({ forceFresh: true });
      if (!result.ok && !mayRenew()) keyRetry.schedule(result.reason ?? "key_push_failed");
      return result;
    },
    forgetKey() {
      owedSince = null;
      return keys.forgetKey();
    },
    shutDown() {
      closed = true;
      keyRetry.cancel();
      serverLoss.end();
    },
    resume() {
      closed = false;
    },
  };
}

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
import type { SecureStorage } from "../secure-storage";
import { createBridgeKeyFile } from "./bridge-key-file";
import { issueBridgeKey } from "./bridge-key-issue";
import { createKeyPush, type PushOptions, type PushTarget } from "./bridge-key-push";
import { createKeyRetry } from "./bridge-key-retry";
import type { KeyQuelle, KeyStatusReporter } from "./bridge-key-status";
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
  /** For every lifecycle state of the manager. */
  noteState(state: BridgeLifecycleState): void;
  /** For every status snapshot, as the last step of its handler. */
  noteStatus(snapshot: BridgeStatusSnapshot): void;
  /**
   * Has another key issued where one may help. Only the user may ask for it: each key costs another computer of his its own,
   * and two of them would go on taking it from each other.
   */
  renewKey(): Promise<LifecycleResult>;

  // The rest is for the lifecycle.

  /** Hands the bridge that runs a key, and from now on each one that takes its place. Completes with the first try. */
  handOver(): Promise<LifecycleResult>;
  /** The start failed: the bridge that comes up all the same is to have a key. */
  handOverLater(): void;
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
  /** From a start to the sign-out. */
  let isWanted = false;
  let isRunning = false;
  let isServerConnected = false;

  const keyRetry = createKeyRetry({
    isBridgeRunning: () => !closed && isRunning,
    isServerConnected: () => isServerConnected,
    pushBridgeKey: () => reconcile("retry"),
    log: (text) => log.log("lifecycle", text),
  });

  /** Sees to it that the bridge has the key that it should have, whoever found that it may not. */
  async function reconcile(quelle: KeyQuelle, options?: PushOptions): Promise<LifecycleResult> {
    const result = await keys.pushBridgeKey(options);
    status.meldeKeyStatus(result, quelle);
    if (result.reason === "key_unanswered") status.setKeptOut(result.reason);
    if (!result.ok && quelle !== "retry") keyRetry.schedule(result.reason ?? "key_push_failed");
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

  async function chooseServerAgain(lostSince: number): Promise<boolean> {
    const seconds = Math.round((steadyNow() - lostSince) / 1000);
    serverWahl.vergissBridgeServerWahl();
    log.warn("lifecycle", `bridge-server seit ${seconds} s getrennt — Host-Wahl neu, Key erneut pushen`);
    return (await reconcile("repush", { again: true })).ok;
  }

  return {
    settled: keys.settled,
    giveUp: keys.giveUp,
    noteAuthStatus({ authenticated, userId }) {
      if (authenticated) keys.noteUser(userId ?? null);
    },
    handOver() {
      isWanted = true;
      return reconcile("start");
    },
    handOverLater() {
      isWanted = true;
    },
    noteState(state) {
      isRunning = state === "running";
      if (isRunning) {
        if (isWanted && !closed) void reconcile("repush");
        return;
      }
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
      if (!mayRenewKey(status.getKeyStatus()?.reason)) return { ok: true };
      // The refused key stays until there is another: without any, the bridge wouldn't trade here either.
      return reconcile("repush", { forceFresh: true });
    },
    forgetKey() {
      isWanted = false;
      keyRetry.cancel();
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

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

/** The reasons that the status reports when the server refuses the bridge, by the `standing` of the bridge's key. */
const REFUSED = { new: "key_never_accepted", renewed: "key_blocked", accepted: "key_refused" } as const;

export interface BridgeKeysOptions {
  /** Returns null until the app is ready. */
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
  /** Call with every result of `checkAuthStatus`. A key is used only for the user it was issued to. */
  noteAuthStatus(status: AuthStatus): void;
  /** Call when the sign-in window opens, because another user may sign in now. */
  noteSignIn(): void;
  /** Call each time the bridge's state changes, for example to "running" or "crashed". */
  noteState(state: BridgeLifecycleState): void;
  /** Call with every status report of the bridge. The report says whether the bridge is connected to its server. */
  noteStatus(snapshot: BridgeStatusSnapshot): void;
  /**
   * Requests a new key if the server no longer accepts the bridge's key, or if earlier requests for a key got no
   * answer. Otherwise does nothing. Call this only when the user asks for it: a new key can make the key of the user's
   * other computer invalid, and the two computers could do this to each other again and again.
   */
  renewKey(): Promise<LifecycleResult>;

  // The functions below are for the code that starts and stops the bridge.

  /**
   * Sends the key to the running bridge, and from now on to every bridge that starts. Resolves after the first attempt.
   */
  handOver(): Promise<LifecycleResult>;
  /** Call when the bridge failed to start. If a later attempt succeeds, the bridge gets its key then. */
  handOverLater(): void;
  /** Stops waiting for a new key from the server. Call when the bridge has ended. */
  giveUp(): void;
  /** Waits until a running attempt to send the key to the bridge has ended. Resolves at once if there is none. */
  settled(): Promise<void>;
  /** Forgets the key. Resolves when the key is deleted from the disk, too. */
  forgetKey(): Promise<void>;
  /** Stops sending the key automatically until `resume` is called. Call when the terminal shuts down. */
  shutDown(): void;
  resume(): void;
}

/**
 * Decides when the bridge gets its key. The bridge reloads its accounts each time it gets the key, so the key is sent
 * only when necessary: after the bridge has started, after a failed attempt, and when the bridge has been disconnected
 * from its server for long.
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
  /** True from the opening of the sign-in window until the server has confirmed a session. */
  let isNewSession = false;
  /** True from the first start of the bridge until the user signs out. */
  let isWanted = false;
  let isRunning = false;
  let isServerConnected = false;

  const keyRetry = createKeyRetry({
    isBridgeRunning: () => !closed && isRunning,
    // Until the user has a key, the bridge may still be connected with the previous user's key.
    isServerConnected: () => isServerConnected && keys.hasKey(),
    pushBridgeKey: () => reconcile("retry"),
    log: (text) => log.log("lifecycle", text),
  });

  /**
   * Sends the bridge its key if necessary, and reports the outcome. After a failure, schedules a retry, unless this
   * call is itself a retry: `keyRetry` schedules all further retries.
   */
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
      if (!authenticated) return;
      if (isNewSession) keys.forgetUnowned();
      isNewSession = false;
      keys.noteUser(userId ?? null);
    },
    noteSignIn() {
      isNewSession = true;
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
        if (keys.hasKey()) keyRetry.cancel();
        keys.noteAccepted();
        endLoss();
      } else watchServer();
    },
    async renewKey() {
      await keys.settled();
      // The server may have accepted the key in the meantime, or an earlier click may already have brought a new key.
      if (!mayRenewKey(status.getKeyStatus()?.reason)) return { ok: true };
      // Keep the refused key until there is a new key. With a refused key, the bridge can still trade on this computer.
      // Without any key, the bridge can't trade at all.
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
